import { desktop } from '@varnok/shell/bridge';
import { isFocusFree } from '@varnok/shell/lib/is-focus-free';
import { watch } from '@varnok/shell/lib/watch';
import { withEntry } from '@varnok/shell/lib/with-entry';
import { doPanelsCover, isCovered } from './covering';
import { canvasFolder, currentPlace } from './current-session';
import {
  addBehind,
  closeSidePanelTab,
  EMPTY_SIDE_PANEL,
  openSidePanelTab,
  restartTerminals,
  type SidePanelState,
  type SidePanelTab,
  type SideQuestion,
  type TabContent,
  type TabKind,
} from './panel-tabs';
import { storePanels } from './stored-panels';
import { type WorkspaceStore } from './workspace-state';

const TAB = '[role="tab"]';
/** In the panel that is shown. */
const inFront = (selector: string) =>
  document.querySelector<HTMLElement>(`.side-panel[data-open]:not([hidden]) ${selector}`);
/** Whoever opens one of these is about to write in its only field. */
const ASKS_FOR_WORDS: ReadonlySet<TabKind> = new Set(['new', 'files', 'side']);

/** The canvas in front, else the last one among the tabs. */
function panelCanvas({ tabs, active }: SidePanelState): { id: string; name: string } | undefined {
  const canvases = tabs.filter((tab) => tab.kind === 'canvas');
  const tab = canvases.find(({ id }) => id === active) ?? canvases.at(-1);
  return tab && { id: tab.canvasId, name: tab.name };
}

type Change = (panel: SidePanelState) => SidePanelState;

/** One side panel for each folder. */
export function createPanels(store: WorkspaceStore) {
  /** The tab that the user brought up last, with what had the keyboard then, until its page has asked for it. */
  let broughtUp: { tab: string; from: Element | null } | undefined;

  const updateUnasked = (folder: string, change: Change) =>
    store.setState((state) => {
      const last = state.panels.get(folder) ?? EMPTY_SIDE_PANEL;
      const next = change(last);
      return next === last ? state : { panels: withEntry(state.panels, folder, next) };
    });
  /** By the user, who goes on in the page that comes up. */
  const update = (folder: string, change: Change) => {
    const panel = () => store.getState().panels.get(folder) ?? EMPTY_SIDE_PANEL;
    const last = panel();
    updateUnasked(folder, change);
    const { open, tabs, active } = panel();
    if (!open || !active || (last.open && last.active === active)) return;
    const from = document.activeElement;
    // The neighbour of a closed tab takes over only the keyboard that its page had.
    const isTakenOver = tabs.length >= last.tabs.length || from?.closest('.side-panel-page');
    broughtUp = isTakenOver ? { tab: active, from } : undefined;
  };
  const current = () => {
    const { folder } = currentPlace(store.getState());
    return { folder, panel: (folder && store.getState().panels.get(folder)) || EMPTY_SIDE_PANEL };
  };
  const openTab = (tab: TabContent) => {
    const { folder, panel: last } = current();
    if (!folder) return;
    update(folder, (panel) => openSidePanelTab(panel, tab));
    // A page that was in front already asks for the keyboard no more.
    if (!last.open || last.active !== current().panel.active || !ASKS_FOR_WORDS.has(tab.kind)) return;
    inFront('.side-panel-page:not([hidden]) :is(input, textarea)')?.focus({ preventScroll: true });
  };
  /** Of a folder, as long as it has a tab for them. */
  const changeQuestions = (folder: string, change: (asked: readonly SideQuestion[]) => readonly SideQuestion[]) =>
    updateUnasked(folder, (panel) => ({
      ...panel,
      tabs: panel.tabs.map((tab) => (tab.kind === 'side' ? { ...tab, asked: change(tab.asked ?? []) } : tab)),
    }));
  const activate = (id: string) => {
    const { folder } = current();
    if (folder) update(folder, (panel) => ({ ...panel, open: true, active: id }));
  };

  /** For the user, whom a web page may ask to stay. */
  const closeTab = (folder: string, { id, kind }: SidePanelTab, closed?: () => void) => {
    const close = () => {
      update(folder, (panel) => closeSidePanelTab(panel, id));
      closed?.();
    };
    if (kind !== 'browser') close();
    else desktop.browser.leave(id).then((left) => left && close(), close);
  };

  return {
    update,
    /** For the user, too. */
    close: (folder: string, isMeant: (tab: SidePanelTab) => boolean) => {
      for (const tab of store.getState().panels.get(folder)?.tabs.filter(isMeant) ?? []) closeTab(folder, tab);
    },
    /** For agents and pages: it leaves the keyboard where it is. */
    updateUnasked,
    /** Whether the keyboard is for the page of this tab, which can take it now. */
    takesKeyboard: (tab: string): boolean => {
      const { activeElement } = document;
      if (broughtUp?.tab !== tab) return isFocusFree() && (!!activeElement?.closest('.side-panel') || isCovered());
      const { from } = broughtUp;
      broughtUp = undefined;
      // It waits on the tab while the page loads, except when the user only goes from tab to tab by the keys.
      const isWaiting = activeElement?.matches(TAB) && !from?.matches(TAB);
      return from === activeElement || isWaiting || isFocusFree();
    },
    /** The user was on the page of this tab before they went to another product. It may still load. */
    comeBack: (tab: string) => {
      const { panel } = current();
      if (!panel.open || panel.active !== tab) return;
      inFront(`${TAB}[aria-selected="true"]`)?.focus({ preventScroll: true, focusVisible: true });
      broughtUp = { tab, from: null };
    },
    openTab,
    activate,
    toggle: () => {
      const { folder, panel } = current();
      if (!folder) return;
      if (panel.open || panel.tabs.length > 0) update(folder, (last) => ({ ...last, open: !last.open }));
      else openTab({ kind: 'new' });
    },
    /** Brings the conversation forward; answers whether the panel lay over it. */
    uncover: (): boolean => {
      const { folder, panel } = current();
      if (!folder || !panel.open || !doPanelsCover()) return false;
      update(folder, (last) => ({ ...last, open: false }));
      return true;
    },
    toggleTerminal: () => {
      const { folder, panel } = current();
      if (!folder) return;
      const terminals = panel.tabs.filter((tab) => tab.kind === 'terminal');
      const running = terminals.filter(({ exited }) => !exited);
      const ended = terminals.find(({ id }) => id === panel.active) ?? terminals[0];
      if (panel.open && running.some(({ id }) => id === panel.active)) {
        update(folder, (last) => ({ ...last, open: false }));
      } else if (running[0]) activate(running[0].id);
      else if (ended) update(folder, (last) => restartTerminals({ ...last, open: true, active: ended.id }, ended.id));
      else openTab({ kind: 'terminal' });
    },
    closeActiveTab: () => {
      const { folder, panel } = current();
      const tab = panel.tabs.find(({ id }) => id === panel.active);
      if (!folder || !tab) return;
      const isUsed = !!document.activeElement?.closest('.side-panel');
      closeTab(folder, tab, () => {
        // The key has left the field that was written in, for its tab.
        const next = current().panel.active;
        if (next && isUsed) broughtUp = { tab: next, from: null };
      });
    },
    /** Shows the canvas that the panel has, or a new one. Nothing without a folder. */
    openCanvas: async (mode: 'reuse' | 'new') => {
      const { folder, panel } = current();
      const known = mode === 'reuse' ? panelCanvas(panel) : undefined;
      if (!folder) return null;
      const { id, name } =
        known ?? (await desktop.canvas.create(canvasFolder(folder, store.getState()), 'Untitled canvas'));
      update(folder, (last) => openSidePanelTab(last, { kind: 'canvas', canvasId: id, name }));
      return { canvasId: id, canvasName: name };
    },
    /** Changes tabs of any folder. */
    changeTabs(change: (tab: SidePanelTab) => SidePanelTab) {
      for (const folder of store.getState().panels.keys()) {
        updateUnasked(folder, (panel) => {
          const tabs = panel.tabs.map(change);
          return tabs.every((tab, at) => tab === panel.tabs[at]) ? panel : { ...panel, tabs };
        });
      }
    },
    changeQuestions,
    /** They go with their session. */
    forgetQuestions(session: string) {
      for (const folder of store.getState().panels.keys()) {
        changeQuestions(folder, (asked) => asked.filter((item) => item.session !== session));
      }
    },
    /** In the panel that holds the other tab; behind, where that is behind itself. */
    openBeside(id: string, tab: TabContent) {
      const owner = [...store.getState().panels].find(([, { tabs }]) => tabs.some((other) => other.id === id));
      if (!owner) return;
      updateUnasked(owner[0], (panel) => (panel.active === id ? openSidePanelTab(panel, tab) : addBehind(panel, tab)));
    },
    closeEverywhere(id: string) {
      for (const folder of store.getState().panels.keys()) update(folder, (panel) => closeSidePanelTab(panel, id));
    },
    /** Keeps them for the next time. */
    follow: () => watch(store, ({ panels }) => panels, storePanels),
  };
}

export type PanelActions = ReturnType<typeof createPanels>;
