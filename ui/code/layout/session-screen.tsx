/*
 * Puts the open conversation together: header, pane and side panels. The session is read once and
 * its activity derived once, then both are handed down, so that pane and side panels agree. The
 * screen owns the refs to the pane and the thread, which its hooks use and SessionPane fills. It
 * stays mounted while hidden and only turns inert.
 */
import { Icon } from '@varnok/shell/kit/icon';
import { cutText } from '@varnok/shell/lib/cut-text';
import { useEffect, useRef } from 'react';
import type { ThreadPlace } from '../thread/thread-list';
import { useClosingByEscape } from '../workspace/closing-keys';
import { type OpenSession, useOpenSession } from '../workspace/use-open-session';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import { useSessionActivity } from './session-activity';
import { displayTitle } from './session-labels';
import { SessionPane } from './session-pane';
import { SidePanels } from './side-panels';
import { useCanvasChat } from './use-canvas-chat';
import { useSummaryPlacement } from './use-summary-placement';
import { useUncovering } from './use-uncovering';

const MAX_PENDING_TITLE = 80;

/** The open conversation with its title above and its side panel beside it. */
export function SessionScreen({ hidden }: { hidden: boolean }) {
  const { conversations } = useWorkspace();
  const session = useOpenSession();
  const { viewSession } = session;
  const latest = session.turns.at(-1)?.id;
  // A ref, so remembering the pair causes no further render.
  const seen = useRef({ viewSession, latest });
  // A new request moves its conversation to the top of the list; one that was there when it was opened does not.
  useEffect(() => {
    // The old pair is taken before it is overwritten; the comparison below needs both.
    const before = seen.current;
    seen.current = { viewSession, latest };
    const isSame = viewSession !== undefined && viewSession === before.viewSession;
    // In the same session, msg_1 followed by msg_2 refreshes the list. Turns that load after
    // opening go from undefined to an id and don't. The test is for a difference, so falling back
    // to an earlier turn counts too.
    if (isSame && before.latest !== undefined && latest !== undefined && latest !== before.latest) {
      conversations.refreshQuietly();
    }
  }, [conversations, viewSession, latest]);
  const activity = useSessionActivity(session);
  const pane = useRef<HTMLDivElement>(null);
  const summary = useSummaryPlacement(pane, session);
  // A hidden screen must not take Escape from what covers it.
  useClosingByEscape(summary.visible && !hidden, summary.close);
  useUncovering(pane);
  const thread = useRef<ThreadPlace>(null);
  useCanvasChat(pane, thread, session.turns.at(-1));
  return (
    <main className="code-main" inert={hidden}>
      <SessionHeader session={session} summary={summary} />
      <div className="body">
        <SessionPane ref={pane} thread={thread} session={session} activity={activity} summary={summary} />
        <SidePanels session={session} activity={activity} />
      </div>
    </main>
  );
}

interface SessionHeaderProps {
  session: OpenSession;
  summary: { visible: boolean; toggle: () => void };
}

function SessionHeader({ session, summary }: SessionHeaderProps) {
  const { panels } = useWorkspace();
  const { folder, isLoose } = session;
  const isWorktree = useWorkspaceState(({ active }) => active.project !== undefined);
  // No folder, no stored panel and a closed panel all give false.
  const isPanelOpen = useWorkspaceState((state) => Boolean(folder && state.panels.get(folder)?.open));
  const title = headerTitle(session);
  // Uncovering comes first, and its answer decides the rest. If the Summary was visible but
  // covered, the click only uncovers it; in the other cases it toggles, so a covered and closed
  // one is uncovered and opened at once.
  const toggleSummary = () => {
    const wasCovered = panels.uncover();
    if (!wasCovered || !summary.visible) summary.toggle();
  };
  return (
    <header className="code-header">
      <h1 className="cut" dir="auto" data-tooltip={title} data-tooltip-overflow="">
        {title}
      </h1>
      {isWorktree && (
        <span className="badge" data-tooltip={`This conversation runs in a separate Git checkout: ${folder}`}>
          Worktree
        </span>
      )}
      <span className="code-header-space" />
      {folder !== undefined && !isLoose && (
        <>
          <button
            type="button"
            className="icon-button"
            aria-label="Summary"
            data-tooltip="Summary"
            data-summary-button=""
            aria-pressed={summary.visible}
            onClick={toggleSummary}
          >
            <Icon name="list-todo" />
          </button>
          <button
            type="button"
            className="icon-button"
            aria-label="Side panel"
            data-tooltip="Side panel"
            aria-pressed={isPanelOpen}
            onClick={panels.toggle}
          >
            <Icon name="panel-right" />
          </button>
        </>
      )}
    </header>
  );
}

/**
 * While opening, only the stored title is used, as the turns may not have come yet. After that the
 * live title wins, then the pending text cut at the limit. The last step uses || because a missing
 * text becomes '' there, which ?? would let through as a blank heading.
 */
function headerTitle({ opening, entry, live, turns, pending, viewSession }: OpenSession): string {
  if (opening) return displayTitle(entry?.title) ?? 'Opening session…';
  if (viewSession === undefined && turns.length === 0 && !pending) return 'New session';
  return displayTitle(live?.view.session?.title) ?? (cutText(pending?.text ?? '', MAX_PENDING_TITLE) || 'New session');
}
