import { fileUrlToPath } from '@varnok/shell/files/file-paths';
import { sendWindowEvent } from '@varnok/shell/lib/window-events';
import { lazy, type ReactNode, Suspense, useCallback } from 'react';
import { FileTab } from '../files/file-tab';
import { PageKeyboard } from '../files/page-keyboard';
import { SubagentActivity } from '../thread/steps/subagent-activity';
import { canvasFolder } from '../workspace/current-session';
import { expandedCanvas } from '../workspace/expanded-canvas';
import { pageTab } from '../workspace/page-tab';
import type { SidePanelTab, TabContent } from '../workspace/panel-tabs';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import { BrowserTab } from './browser-tab';
import { ChangesReview } from './changes-review';
import { FilesTab } from './files-tab';
import { LaunchPage } from './launch-page';
import type { PanelSession } from './side-panel';
import { SideQuestionTab } from './side-question-tab';
import { SourceViewer } from './source-viewer';
import { TerminalTab } from './terminal-tab';

const CanvasView = lazy(async () => ({ default: (await import('@varnok/canvas/canvas-view')).CanvasView }));

interface TabPageProps {
  tab: SidePanelTab;
  folder: string;
  session: PanelSession;
  /** The panel is shown with this tab in front. */
  active: boolean;
  open: (tab: TabContent) => void;
  change: (change: Partial<SidePanelTab>) => void;
  /** Starts the tab's terminal again. */
  restart: () => void;
}

/** Decided where all links are: a browser tab, or what there is without one. */
const openLink = (url: string) => sendWindowEvent('varnok:open-url', url);

/** What a tab shows. */
export function TabPage(props: TabPageProps) {
  const { panels } = useWorkspace();
  const { id } = props.tab;
  const takesKeyboard = useCallback(() => panels.takesKeyboard(id), [panels, id]);
  return (
    <PageKeyboard value={takesKeyboard}>
      <PageContent {...props} />
    </PageKeyboard>
  );
}

function PageContent({ tab, folder, session, active, open, change, restart }: TabPageProps): ReactNode {
  const { changes, side, agents, canvasAgents, avatars, outcomes, background, working } = session;
  const { store, panels, terminals, currentDraft } = useWorkspace();
  const canvases = useWorkspaceState((state) => canvasFolder(folder, state));
  const isExpanded = useWorkspaceState((state) => expandedCanvas(state) !== undefined);
  const openFile = (uri: string) => {
    const path = fileUrlToPath(uri);
    if (path) sendWindowEvent('varnok:open-file', path);
  };
  const openPage = (url: string) => open(pageTab(url, folder));
  switch (tab.kind) {
    case 'new':
      return (
        <LaunchPage
          id={tab.id}
          folder={folder}
          canvasFolder={canvases}
          open={open}
          openURL={openPage}
          openFile={openFile}
          background={background}
          active={active}
          revision={changes.revision}
        />
      );
    case 'terminal':
      return (
        <TerminalTab
          id={tab.pty}
          visible={active}
          toggle={panels.toggleTerminal}
          start={() => terminals.start(folder, tab.id)}
          isOpen={() => terminals.isOpen(tab.id)}
          hasEnded={tab.exited}
          restart={restart}
        />
      );
    case 'changes':
      return (
        <ChangesReview
          key={JSON.stringify([changes.session, tab.turn, tab.file])}
          id={tab.id}
          folder={folder}
          changes={changes}
          turn={tab.turn}
          since={tab.latest}
          file={tab.file}
          active={active}
        />
      );
    case 'agent':
      return (
        <div className="panel-scroll panel-agent">
          <SubagentActivity
            key={`${changes.session} ${tab.child}`}
            directory={folder}
            session={changes.session}
            child={tab.child}
            summary={agents.find(({ id }) => id === tab.child)}
            animal={avatars.get(tab.child)}
            outcome={outcomes.get(tab.child)}
          />
        </div>
      );
    case 'side':
      return <SideQuestionTab key={side.session} folder={folder} side={side} active={active} />;
    case 'source':
      return <SourceViewer source={tab.source} />;
    case 'canvas':
      return (
        <Suspense fallback={<p className="panel-note">Loading canvas…</p>}>
          <CanvasView
            folder={canvases}
            canvasId={tab.canvasId}
            active={active}
            working={working}
            sessionId={changes.session}
            agents={canvasAgents}
            expanded={isExpanded && active}
            wantedIds={tab.wantedIds}
            onWantedShown={() => change({ wantedIds: undefined })}
            onRenameTab={(name) => name !== tab.name && change({ name })}
            onAddToComposer={(selection) => sendWindowEvent('varnok:attach-canvas', selection)}
          />
        </Suspense>
      );
    case 'files':
      return (
        <FilesTab
          id={tab.id}
          folder={folder}
          openFile={openFile}
          openURL={openPage}
          active={active}
          revision={changes.revision}
        />
      );
    case 'file':
      return (
        <FileTab
          id={tab.id}
          file={tab.path}
          folder={folder}
          active={active}
          readOnly={tab.readOnly}
          wantedLine={tab.wantedLine}
          onLineShown={() => change({ wantedLine: undefined })}
          ask={({ path, name, size, selected }) =>
            sendWindowEvent('varnok:attach-file', { path, name, size, selected })
          }
          openURL={openLink}
          openCopy={(path) => open({ kind: 'file', path, readOnly: true })}
          notify={store.notify}
          close={() => panels.close(folder, ({ id }) => id === tab.id)}
        />
      );
    case 'browser':
      return (
        <BrowserTab
          tab={tab}
          folder={folder}
          active={active}
          comment={(comment) => currentDraft().addComment(comment)}
        />
      );
    default:
      tab satisfies never;
      return null;
  }
}
