/*
 * Frames the whole Code window and decides when its sidebar is out of sight. One hide function,
 * chosen by whether a canvas is expanded, serves the keyboard hook, the side controls and the
 * resizer, so they change the same state. The sidebar's width reaches the stylesheet as a custom
 * property and goes to storage through a separate callback. A chosen page hides the conversation
 * and mounts Plugins beside it, which waits for a folder before it renders its page.
 */
import { appshotQueue } from '@varnok/shell/appshots/appshot-queue';
import { LoadingSignal } from '@varnok/shell/kit/loading';
import { PanelResizer } from '@varnok/shell/kit/panel-resizer';
import { clientRouter } from '@varnok/shell/layout/client-router';
import { returnRoute } from '@varnok/shell/layout/return-routes';
import { SideControls } from '@varnok/shell/layout/side-controls';
import { isFocusFree } from '@varnok/shell/lib/is-focus-free';
import { useTheme } from '@varnok/shell/theme';
import { type CSSProperties, useCallback, useState } from 'react';
import { AppFolderContext } from '../apps/app-catalog';
import { focusComposer } from '../composer/dock-place';
import { PluginsPage } from '../plugins/plugins-page';
import { skillsPlace } from '../workspace/current-session';
import { useExpandedCanvas } from '../workspace/use-expanded-canvas';
import { useLeftField } from '../workspace/use-left-field';
import { usePlace } from '../workspace/use-open-session';
import { useVisitedPlaces } from '../workspace/use-visited-places';
import { useWorkspaceKeys } from '../workspace/use-workspace-keys';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import {
  MAIN_COLUMN_RESERVE,
  readSidebarHidden,
  readWidth,
  SIDEBAR_WIDTH,
  storeSidebarHidden,
  storeWidth,
} from '../workspace/workspace-storage';
import { SessionScreen } from './session-screen';
import { WorkspaceSidebar } from './workspace-sidebar';
import './workspace-layout.css';
import './expanded-canvas.css';

/** Left of the thread, beside the sidebar. */
const MARGINS = 40;
/**
 * Runs in the capture phase below, so a child that stops propagation of a pointer or key event
 * cannot keep the queue from hearing of it.
 */
const markUsed = () => appshotQueue.used();
const switchProduct = (route: string) => clientRouter.push(returnRoute(route));

/** The window of Code: sidebar, conversation, side panel. */
export function WorkspaceLayout({ user }: { user: { name: string; image: string | null } }) {
  const [theme] = useTheme();
  const { folder } = usePlace();
  const page = useWorkspaceState((state) => state.page);
  const [sideWidth, setSideWidth] = useState(() => readWidth('sideWidth'));
  const [isSideHidden, setSideHidden] = useState(readSidebarHidden);
  // State and storage change together here, which makes this the lasting choice; the one made over
  // an expanded canvas is kept in component state alone.
  const hideSide = useCallback((hidden: boolean) => {
    setSideHidden(hidden);
    storeSidebarHidden(hidden);
  }, []);
  const canvas = useExpandedCanvas();
  // An expanded canvas has the whole window, until the sidebar is asked for.
  const [isSideOverCanvas, setSideOverCanvas] = useState(false);
  // With the stored choice "shown" and a canvas expanded, isHidden is still true. A toggle then
  // calls hide(false), which sets isSideOverCanvas to true and reveals the sidebar. The stored
  // choice is untouched and counts again once the canvas is gone.
  const isHidden = canvas ? !isSideOverCanvas : isSideHidden;
  const hide = canvas ? (hidden: boolean) => setSideOverCanvas(!hidden) : hideSide;
  const toggleSide = () => hide(!isHidden);
  const history = useVisitedPlaces();
  const navigate = (step: -1 | 1) => {
    // Focus is looked at only after the step has settled, since the elements on screen may change
    // with it. The composer takes it only when nothing else holds it.
    void history.navigate(step).then(() => {
      // The button may have gone out of use, and with Plugins goes what was focused there.
      if (isFocusFree()) focusComposer();
    });
  };
  useWorkspaceKeys({ toggleSidebar: toggleSide, navigate });
  useLeftField(useWorkspace().panels.comeBack);

  // The data attributes work by presence: an empty string sets one, undefined leaves it out. The
  // resizer's max is a function, so innerWidth is read at the call and not at render; in a window
  // 1000 pixels wide it gives SIDEBAR_WIDTH.max or 960 less MAIN_COLUMN_RESERVE, whichever is
  // smaller.
  return (
    <AppFolderContext value={folder}>
      <div
        className="code varnok-theme"
        data-theme={theme}
        data-side-hidden={isHidden ? '' : undefined}
        data-canvas-expanded={canvas ? '' : undefined}
        data-canvas-chat-open={canvas?.hasChat ? '' : undefined}
        style={{ '--side-width': `${sideWidth}px` } as CSSProperties}
        onPointerDownCapture={markUsed}
        onKeyDownCapture={markUsed}
      >
        <SideControls
          product="Code"
          hidden={isHidden}
          toggle={toggleSide}
          switchProduct={switchProduct}
          history={{ back: () => navigate(-1), forward: () => navigate(1), canGo: history.canGo }}
        />
        <WorkspaceSidebar user={user} />
        <PanelResizer
          className="code-side-resizer"
          label="Resize sidebar"
          value={sideWidth}
          min={SIDEBAR_WIDTH.min}
          max={() => Math.min(SIDEBAR_WIDTH.max, innerWidth - MAIN_COLUMN_RESERVE - MARGINS)}
          fallback={SIDEBAR_WIDTH.fallback}
          direction={1}
          set={setSideWidth}
          save={(width) => storeWidth('sideWidth', width)}
          hidden={isHidden}
          setHidden={hide}
        />
        <SessionScreen hidden={page !== undefined} />
        {page && <Plugins />}
      </div>
    </AppFolderContext>
  );
}

/** Stands over the conversation, whose terminals and editors go on. */
function Plugins() {
  const { store, prepared } = useWorkspace();
  const { opened, app, reconnects } = useWorkspaceState((state) => state.plugins);
  const folder = useWorkspaceState((state) => skillsPlace(state).folder);
  const isProject = useWorkspaceState((state) => skillsPlace(state).isProject);
  const notice = useWorkspaceState((state) => state.notice);
  // Without a folder there is nothing to open the page on. A notice replaces the loading signal,
  // so a failure doesn't look like endless loading.
  if (folder === undefined) {
    return (
      <main className="plugins code-loading">
        {notice === undefined ? <LoadingSignal label="Loading Plugins" /> : <p role="alert">{notice}</p>}
      </main>
    );
  }
  // The key joins opened and folder, so a change of either discards the page's state and mounts it
  // afresh. Once a reconnect has started, plugins is rewritten without reconnects; opened stays
  // the same, so the flag drops to false while the page stays mounted.
  return (
    <PluginsPage
      key={`${opened} ${folder}`}
      opening={`${opened} ${folder}`}
      folder={folder}
      projectSkills={isProject}
      startAppSession={prepared.withApp}
      startSkillSession={prepared.forSkill}
      initialApp={app}
      reconnects={reconnects === true}
      onReconnectStarted={() => store.setState({ plugins: { opened, app } })}
    />
  );
}
