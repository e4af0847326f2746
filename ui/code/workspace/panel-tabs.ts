import type { BrowserTabState } from '@varnok/desktop/shared/desktop-records';
import type { SubagentSummary } from '@varnok/desktop/shared/session-records';
import { baseName } from '@varnok/shell/files/file-paths';
import type { IconName } from '@varnok/shell/kit/icon';
import { isWindows } from '@varnok/shell/lib/platform';
import type { SessionSource } from '../summary/summary-data';
import { displayUrl } from './web-addresses';

/** A question asked beside the task. */
export interface SideQuestion {
  session?: string;
  question: string;
  /** Absent while it is thought about. */
  answer?: string;
  /** The answer tells why there is none. */
  failed?: boolean;
}

export type TabContent =
  /** The launch page. */
  | { kind: 'new' }
  /** `pty` is the Code host's name of the terminal once it has started. */
  | { kind: 'terminal'; pty?: string; exited?: boolean }
  /**
   * The latest turn unless one is named, which stands there as long as `latest` is the latest; `file` is
   * shown unfolded.
   */
  | { kind: 'changes'; turn?: string; latest?: string; file?: string }
  | { kind: 'agent'; child: string }
  /** Of all sessions in the folder, in the order they were asked. */
  | { kind: 'side'; asked?: readonly SideQuestion[] }
  | { kind: 'files' }
  | { kind: 'source'; source: SessionSource }
  /** Read-only: a copy out of an archive. `wantedLine`, counted from 1, is to be shown first. */
  | { kind: 'file'; path: string; readOnly?: boolean; wantedLine?: number }
  /** `wantedIds` are the frames and layers to show first. */
  | { kind: 'canvas'; canvasId: string; name: string; wantedIds?: readonly string[] }
  | { kind: 'browser'; url: string; state?: BrowserTabState };

export type SidePanelTab = TabContent & { id: string };
export type TabKind = TabContent['kind'];

/** One for each folder. */
export interface SidePanelState {
  readonly open: boolean;
  /** From left to right. */
  readonly tabs: readonly SidePanelTab[];
  /** Absent only without tabs. */
  readonly active?: string;
}

export const EMPTY_SIDE_PANEL: SidePanelState = { open: false, tabs: [] };

/** Browser tabs are known to the shell by ids of this form only. */
export function newTabId(): string {
  return `tab_${crypto.randomUUID()}`;
}

/** Names that differ in their letter case only are one file on Windows, elsewhere two. */
function fileKey(path: string): string {
  return isWindows() ? path.toLowerCase() : path;
}

/** What a tab has in common with one that shows the same; null for those of which each is another. */
function identity(tab: TabContent): string | null {
  switch (tab.kind) {
    case 'agent':
      return tab.child;
    case 'source':
      return tab.source.id;
    case 'file':
      return fileKey(tab.path);
    case 'canvas':
      return tab.canvasId;
    case 'terminal':
    case 'browser':
      return null;
    // A panel has one of each.
    case 'new':
    case 'changes':
    case 'side':
    case 'files':
      return '';
  }
}

function isSameTab(tab: SidePanelTab, wanted: TabContent): boolean {
  const wantedIdentity = identity(wanted);
  return tab.kind === wanted.kind && wantedIdentity !== null && identity(tab) === wantedIdentity;
}

/** An open tab with what it is to show now. */
function askedAgain(tab: SidePanelTab, wanted: TabContent): SidePanelTab {
  if (tab.kind === 'changes') return { ...wanted, id: tab.id };
  if (tab.kind === 'file' && wanted.kind === 'file' && wanted.wantedLine) {
    return { ...tab, wantedLine: wanted.wantedLine };
  }
  const wantedIds = wanted.kind === 'canvas' ? wanted.wantedIds : undefined;
  return tab.kind === 'canvas' && wantedIds ? { ...tab, wantedIds } : tab;
}

/** Shows the tab that already holds this, else a new one, which takes the place of an open launch page. */
export function openSidePanelTab(state: SidePanelState, wanted: TabContent & { id?: string }): SidePanelState {
  const { tabs, active } = state;
  const known = tabs.find((tab) => isSameTab(tab, wanted));
  if (known) {
    return { open: true, tabs: tabs.map((tab) => (tab === known ? askedAgain(tab, wanted) : tab)), active: known.id };
  }
  const tab: SidePanelTab = { ...wanted, id: wanted.id ?? newTabId() };
  const launch = tab.kind === 'new' ? undefined : tabs.find(({ id, kind }) => id === active && kind === 'new');
  return {
    open: true,
    tabs: launch ? tabs.map((other) => (other === launch ? tab : other)) : [...tabs, tab],
    active: tab.id,
  };
}

/** A tab that came while the user looks at something else. */
export function addBehind(state: SidePanelState, wanted: TabContent & { id?: string }): SidePanelState {
  const tab: SidePanelTab = { ...wanted, id: wanted.id ?? newTabId() };
  return { ...state, tabs: [...state.tabs, tab], active: state.active ?? tab.id };
}

/** Its left neighbour takes the place of a closed active tab. */
export function closeSidePanelTab(state: SidePanelState, id: string): SidePanelState {
  const at = state.tabs.findIndex((tab) => tab.id === id);
  if (at < 0) return state;
  const tabs = state.tabs.toSpliced(at, 1);
  if (tabs.length === 0) return EMPTY_SIDE_PANEL;
  return { ...state, tabs, active: state.active === id ? tabs[Math.max(0, at - 1)]?.id : state.active };
}

/** Paths of the open files, the one in front first. */
export function openFilePaths({ tabs, active }: SidePanelState): string[] {
  const files = tabs.flatMap((tab) => (tab.kind === 'file' ? [tab] : []));
  return files.toSorted((a, b) => Number(b.id === active) - Number(a.id === active)).map(({ path }) => path);
}

/** Tabs of terminals that have ended, all or one, begin anew under a new id, which starts another one. */
export function restartTerminals(state: SidePanelState, only?: string): SidePanelState {
  const isMeant = ({ kind, id }: SidePanelTab) => kind === 'terminal' && (only === undefined || id === only);
  if (!state.tabs.some(isMeant)) return state;
  const tabs = state.tabs.map((tab): SidePanelTab => (isMeant(tab) ? { id: newTabId(), kind: 'terminal' } : tab));
  return { ...state, tabs, active: tabs[state.tabs.findIndex(({ id }) => id === state.active)]?.id };
}

interface KindOfTab {
  title: string;
  icon: IconName;
  /**
   * "stored" ones come back after a reload, "page" ones end with the page. "front" ones are drawn in front only:
   * they hold nothing that would be lost, and ask the host as long as they are there.
   */
  lives: 'stored' | 'page' | 'front';
  /** The text without which it has nothing to show. */
  needs: string | null;
}

const KINDS: Readonly<Record<TabKind, KindOfTab>> = {
  new: { title: 'New tab', icon: 'plus', lives: 'stored', needs: null },
  terminal: { title: 'Terminal', icon: 'terminal', lives: 'page', needs: null },
  changes: { title: 'Changes', icon: 'file-diff', lives: 'stored', needs: null },
  agent: { title: 'Subagent', icon: 'bot', lives: 'front', needs: 'child' },
  side: { title: 'Side question', icon: 'messages-square', lives: 'stored', needs: null },
  files: { title: 'Files', icon: 'files', lives: 'stored', needs: null },
  source: { title: 'Source', icon: 'image', lives: 'front', needs: null },
  file: { title: 'File', icon: 'file', lives: 'stored', needs: 'path' },
  canvas: { title: 'Canvas', icon: 'layout-template', lives: 'stored', needs: 'canvasId' },
  browser: { title: 'Browser', icon: 'globe', lives: 'stored', needs: 'url' },
};
export const sidePanelTabKinds = KINDS;

export function tabTitle(
  tab: SidePanelTab,
  tabs: readonly SidePanelTab[],
  agents: readonly SubagentSummary[] = [],
): string {
  switch (tab.kind) {
    case 'canvas':
      return tab.name || KINDS.canvas.title;
    case 'file':
      return baseName(tab.path);
    case 'source':
      return tab.source.name;
    case 'browser':
      return tab.state?.title || displayUrl(tab.state?.url || tab.url);
    case 'agent':
      return agents.find(({ id }) => id === tab.child)?.title.trim() || KINDS.agent.title;
    case 'terminal': {
      const terminals = tabs.filter(({ kind }) => kind === 'terminal');
      return terminals.length > 1 ? `${KINDS.terminal.title} ${terminals.indexOf(tab) + 1}` : KINDS.terminal.title;
    }
    default:
      return KINDS[tab.kind].title;
  }
}
