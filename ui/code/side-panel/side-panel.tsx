import type { CanvasAgent } from '@varnok/canvas/state/canvas-state';
import type { SubagentSummary } from '@varnok/desktop/shared/session-records';
import { Boundary } from '@varnok/shell/kit/boundary';
import { Icon } from '@varnok/shell/kit/icon';
import { PanelResizer } from '@varnok/shell/kit/panel-resizer';
import { type CSSProperties, memo, useEffect, useId, useLayoutEffect, useRef } from 'react';
import { focusComposer } from '../composer/dock-place';
import type { SubagentAnimal } from '../records/subagents';
import { isCovered } from '../workspace/covering';
import { expandedCanvas } from '../workspace/expanded-canvas';
import {
  openSidePanelTab,
  restartTerminals,
  type SidePanelState,
  type SidePanelTab,
  sidePanelTabKinds,
  type TabContent,
} from '../workspace/panel-tabs';
import { useWorkspace, useWorkspaceState } from '../workspace/workspace';
import { MAIN_COLUMN_RESERVE, PANEL_WIDTH } from '../workspace/workspace-storage';
import type { ReviewedSession } from './changes-review';
import type { BackgroundItem } from './launch-page';
import type { SideQuestions } from './side-question-tab';
import { TabPage } from './tab-page';
import { TabStrip } from './tab-strip';
import './side-panel.css';

/** What the pages show of the open conversation. */
export interface PanelSession {
  changes: ReviewedSession;
  side: SideQuestions;
  agents: readonly SubagentSummary[];
  /** The same for canvases, which show who draws. */
  canvasAgents: readonly CanvasAgent[];
  working: boolean;
  avatars: ReadonlyMap<string, SubagentAnimal>;
  /** How the latest turn's subagents ended, by id. */
  outcomes: ReadonlyMap<string, string>;
  background: readonly BackgroundItem[];
}

interface SidePanelProps {
  folder: string;
  state: SidePanelState;
  setState: (change: (state: SidePanelState) => SidePanelState) => void;
  /** Its folder is the open one. */
  visible: boolean;
  session: PanelSession;
  /** Preferred, in pixels. */
  width: number;
  resize: { set: (width: number) => void; save: (width: number) => void };
}

/** Right of the thread. The style sheet holds the panel to the same limit. */
const MARGIN = 8;

/** Tabs beside the conversation, one panel for each folder. */
export const SidePanel = memo(function SidePanel(props: SidePanelProps) {
  const { folder, state, setState, visible, session, width, resize } = props;
  const { panels } = useWorkspace();
  const id = useId();
  const panel = useRef<HTMLElement>(null);
  const { tabs, active, open } = state;
  const shown = visible && open;
  // Whoever puts the panel away, or closes its last tab, goes on writing.
  useLayoutEffect(() => {
    const element = panel.current;
    return () => {
      if (!element?.contains(document.activeElement)) return;
      // Once the rest of the page has changed too: it may have been an expanded canvas.
      queueMicrotask(() => !isCovered() && focusComposer());
    };
  }, [shown]);
  const focusTab = () =>
    panel.current?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus({ preventScroll: true });
  // Where it covers the conversation, the keyboard goes on in the panel: the way to it leads through what lies below.
  useEffect(() => {
    const { activeElement, body } = document;
    if (shown && activeElement !== body && !panel.current?.contains(activeElement) && isCovered()) focusTab();
  }, [shown]);
  const isCanvas = tabs.some(({ id: tab, kind }) => tab === active && kind === 'canvas');
  const stage = () => panel.current?.querySelector<HTMLElement>('.side-panel-page:not([hidden]) .cv-stage');
  // Whoever clicks a tab goes on in its page; other pages ask by themselves.
  useEffect(() => {
    if (!shown || !active || !isCanvas || !document.activeElement?.matches('[role="tab"]')) return;
    if (panels.takesKeyboard(active)) stage()?.focus({ preventScroll: true });
  }, [shown, active, isCanvas, panels]);
  /** The keyboard is in the panel. */
  const isUsed = useRef(false);
  useEffect(() => {
    const { activeElement, body } = document;
    // What had the focus went with its tab, or is about to lose it out of sight.
    const isLost = activeElement === body || activeElement?.closest('.side-panel-page')?.matches('[hidden]');
    if (!isUsed.current || !isLost) return;
    // A canvas hears its keys on its stage, and takes them there once it is loaded.
    const canvas = stage();
    if (canvas) canvas.focus({ preventScroll: true });
    else focusTab();
  }, [tabs.length, active]);

  const openTab = (tab: TabContent) => setState((last) => openSidePanelTab(last, tab));
  const close = () => setState((last) => ({ ...last, open: false }));
  const change = (tab: string, values: Partial<SidePanelTab>) =>
    setState((last) => ({
      ...last,
      tabs: last.tabs.map((other) => (other.id === tab ? ({ ...other, ...values } as SidePanelTab) : other)),
    }));

  return (
    <aside
      ref={panel}
      className="side-panel"
      aria-label="Side panel"
      hidden={!visible}
      inert={!shown}
      data-open={open ? '' : undefined}
      style={{ '--panel-width': `${width}px` } as CSSProperties}
      onFocus={() => {
        isUsed.current = true;
      }}
      onBlur={({ currentTarget, relatedTarget }) => {
        isUsed.current = currentTarget.contains(relatedTarget);
      }}
    >
      <PanelResizer
        className="side-panel-resizer"
        label="Resize side panel"
        value={width}
        min={PANEL_WIDTH.min}
        max={() => (panel.current?.parentElement?.clientWidth ?? 1200) - MAIN_COLUMN_RESERVE - MARGIN}
        fallback={PANEL_WIDTH.fallback}
        direction={-1}
        set={resize.set}
        save={resize.save}
        hidden={!open}
        setHidden={(hidden) => hidden && close()}
      />
      <div className="side-panel-content">
        <header>
          <TabStrip
            state={state}
            shown={shown}
            id={id}
            agents={session.agents}
            avatars={session.avatars}
            select={(tab) => setState((last) => ({ ...last, active: tab }))}
            close={(tab) => panels.close(folder, ({ id: other }) => other === tab)}
            closeOthers={(tab) => {
              setState((last) => ({ ...last, active: tab }));
              panels.close(folder, ({ id: other }) => other !== tab);
            }}
          />
          <button
            type="button"
            className="icon-button"
            aria-label="New tab"
            data-tooltip="New tab"
            onClick={() => panels.openTab({ kind: 'new' })}
          >
            <Icon name="plus" />
          </button>
          <span className="panel-space" />
          {isCanvas && <ExpandCanvasButton />}
          <button
            type="button"
            className="icon-button"
            aria-label="Close side panel"
            data-tooltip="Close side panel"
            onClick={close}
          >
            <Icon name="x" />
          </button>
        </header>
        {tabs.map((tab) => {
          const isActive = shown && tab.id === active;
          if (sidePanelTabKinds[tab.kind].lives === 'front' && !isActive) return null;
          return (
            <div
              key={tab.id}
              id={`${id}-page-${tab.id}`}
              className="side-panel-page"
              role="tabpanel"
              data-written-in={tab.id}
              aria-labelledby={`${id}-${tab.id}`}
              hidden={tab.id !== active}
            >
              <Boundary name="This tab">
                <TabPage
                  tab={tab}
                  folder={folder}
                  session={session}
                  active={isActive}
                  open={openTab}
                  change={(values) => change(tab.id, values)}
                  restart={() => setState((last) => restartTerminals(last, tab.id))}
                />
              </Boundary>
            </div>
          );
        })}
      </div>
    </aside>
  );
});

function ExpandCanvasButton() {
  const { canvas } = useWorkspace();
  const isExpanded = useWorkspaceState((state) => expandedCanvas(state) !== undefined);
  const name = isExpanded ? 'Show chat' : 'Expand canvas';
  return (
    <button
      type="button"
      className="icon-button"
      aria-label={name}
      data-tooltip={name}
      data-tooltip-shortcut="Mod+Shift+F"
      onClick={canvas.toggle}
    >
      <Icon name={isExpanded ? 'message-square' : 'maximize-2'} />
    </button>
  );
}
