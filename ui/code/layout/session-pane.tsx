/*
 * Draws the main pane of the open session and decides what fills it. The content is a single chain
 * in which loading comes before the thread, the thread before a missing folder, and the greeting
 * last. The dock and the Summary hang on conditions of their own, so the dock stays in place while
 * a session opens. Actions from the workspace are wrapped here and passed down as callbacks, while
 * data comes from the session and its activity.
 */
import { folderName } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { LoadingSignal } from '@varnok/shell/kit/loading';
import { WelcomeBackground } from '@varnok/shell/kit/welcome-background';
import { currentCodeAppearance } from '@varnok/shell/lib/code-appearance';
import { onWindowEvent } from '@varnok/shell/lib/window-events';
import { type Ref, useCallback, useEffect, useMemo, useState } from 'react';
import { writeAfter } from '../composer/dock-place';
import type { SessionSource } from '../summary/summary-data';
import { SummaryPanel } from '../summary/summary-panel';
import type { Branch } from '../thread/steps/branch-context';
import { ThreadList, type ThreadPlace } from '../thread/thread-list';
import type { OpenSession } from '../workspace/use-open-session';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import { ProjectSwitcher } from './project-switcher';
import type { SessionActivity } from './session-activity';
import { SessionDock } from './session-dock';
import type { SummaryPlacement } from './use-summary-placement';

interface SessionPaneProps {
  ref: Ref<HTMLDivElement>;
  /**
   * Reaches the thread list, so it is filled only while that is drawn, not during loading or the
   * greeting.
   */
  thread: Ref<ThreadPlace>;
  session: OpenSession;
  activity: SessionActivity;
  /**
   * Its open decides whether the Summary is mounted, its visible only whether it is away.
   */
  summary: SummaryPlacement;
}

/**
 * Stands in for missing changes and for missing models alike, with one reference across renders.
 */
const NO_CHANGES: never[] = [];

/** Greeting or thread, and the dock below it. */
export function SessionPane({ ref, thread, session, activity, summary }: SessionPaneProps) {
  const { bookmark, history, panels, projects, reopen, store } = useWorkspace();
  const { folder, key, live, turns, pending, viewSession, opening, projectState, project } = session;
  const starting = useWorkspaceState((state) => state.starting);
  const notice = useWorkspaceState((state) => state.notice);
  // Compared inside the selector, so the pane renders again only when the answer for its own key
  // flips.
  const isUnreachable = useWorkspaceState((state) => state.unreachable === key);
  const appearance = useAppearance();
  // Kept here and not in the background, which unmounts when the appearance has none, so the pause
  // survives that.
  const [isPaused, setPaused] = useState(false);

  // A pending message counts as a thread, so the greeting gives way before the first turn exists.
  const showsThread = turns.length > 0 || pending !== undefined;
  const hasDock = folder !== undefined && !starting;
  const hasBackground = appearance.background !== 'none' && hasDock;
  // An opening session already counts as a conversation although its turns are still empty;
  // otherwise the welcome scene would show until they arrive.
  const scene = opening || showsThread ? 'conversation' : 'welcome';
  const loading = opening || starting;

  const { subagents, animals, changes, lastMessage } = activity;
  // The thread gets a new object only when one of these inputs changes, not on each render of the
  // pane.
  const branch = useMemo(
    (): Branch => ({
      directory: folder ?? '',
      session: viewSession ?? '',
      children: subagents,
      avatars: animals,
      reconnectApp: (app) => store.openPlugins(app, true),
    }),
    [folder, viewSession, subagents, animals, store],
  );
  // Without a turn the tab opens for no particular one. The newest message goes along, so this
  // callback is renewed whenever that changes.
  const review = useCallback(
    (turn?: string) => panels.openTab({ kind: 'changes', turn, latest: lastMessage }),
    [panels, lastMessage],
  );
  const openSource = useCallback((source: SessionSource) => panels.openTab({ kind: 'source', source }), [panels]);

  // While loading, an unreachable session comes first and offers another try. A notice replaces
  // the loading signal only when there is no dock, though any notice already ends aria-busy.
  return (
    <div
      ref={ref}
      className="pane"
      data-text-size={appearance.textSize}
      data-thread-width={appearance.threadWidth}
      data-background={hasBackground ? scene : undefined}
    >
      {hasBackground && (
        <WelcomeBackground appearance={appearance} scene={scene} paused={isPaused} onPause={setPaused} />
      )}
      {loading ? (
        <div className="code-loading" aria-busy={notice === undefined}>
          {isUnreachable ? (
            <Unavailable title="This session could not be opened" tryAgain={projects.tryAgain} />
          ) : notice !== undefined && !hasDock ? (
            <p role="alert">{notice}</p>
          ) : (
            <LoadingSignal label="Loading session" />
          )}
        </div>
      ) : showsThread ? (
        <ThreadList
          key={key}
          ref={thread}
          conversation={key}
          bookmark={bookmark}
          turns={turns}
          pending={pending}
          working={live?.working ?? false}
          view={live?.view}
          models={projectState?.models ?? NO_CHANGES}
          openReview={review}
          actions={{
            // The promises are dropped on purpose, as the thread doesn't wait for a result. Resume
            // differs: it is left undefined while no session is viewed.
            rewind: (message) => void history.rewind(message),
            fork: (message) => void history.fork(message),
            resume: viewSession === undefined ? undefined : () => writeAfter(history.resume(viewSession)),
          }}
          branch={branch}
          currentChanges={changes?.value}
        />
      ) : folder === undefined ? (
        <Unavailable title="Code could not start" text={notice} tryAgain={reopen} />
      ) : (
        hasDock && (
          <div className={hasBackground ? 'greeting code-background-greeting' : 'greeting'}>
            <Icon name="varnok" size={36} />
            <h1>
              What do you want to build
              {project === undefined ? (
                '?'
              ) : (
                <>
                  {' in '}
                  <span className="greeting-project">
                    <ProjectSwitcher project={project} />?
                  </span>
                </>
              )}
            </h1>
          </div>
        )
      )}
      {hasDock && <SessionDock session={session} activity={activity} scene={scene} />}
      {summary.open && folder !== undefined && (
        <SummaryPanel
          key={`${folder} ${viewSession}`}
          folder={folder}
          name={folderName(project ?? folder)}
          view={live?.view}
          turns={turns}
          changes={changes?.value ?? NO_CHANGES}
          models={projectState?.models ?? NO_CHANGES}
          away={!summary.visible}
          close={summary.close}
          openChanges={(file) => panels.openTab({ kind: 'changes', file })}
          openSource={openSource}
        />
      )}
    </div>
  );
}

interface UnavailableProps {
  title: string;
  /**
   * Left out when undefined, so an unreachable session shows its title and button alone, while a
   * failed start can add the workspace's notice.
   */
  text?: string;
  tryAgain: () => void;
}

function Unavailable({ title, text, tryAgain }: UnavailableProps) {
  return (
    <div className="blank">
      <Icon name="cloud-off" />
      <h2>{title}</h2>
      {text !== undefined && <p role="alert">{text}</p>}
      <button type="button" className="button" onClick={tryAgain}>
        Try again
      </button>
    </div>
  );
}

/**
 * The event only says that something changed; the value is read afresh each time. The function is
 * passed to useState uncalled, so React calls it for the first render only, and what onWindowEvent
 * returns serves as the cleanup.
 */
function useAppearance() {
  const [appearance, setAppearance] = useState(currentCodeAppearance);
  useEffect(() => onWindowEvent('varnok-code-appearance', () => setAppearance(currentCodeAppearance())), []);
  return appearance;
}
