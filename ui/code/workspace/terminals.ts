import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { code } from '@varnok/shell/bridge';
import { watch } from '@varnok/shell/lib/watch';
import { restartTerminals, type SidePanelState } from './panel-tabs';
import type { PanelActions } from './panels';
import type { WorkspaceStore } from './workspace-state';

/**
 * The shells of the side panel. Each lives as long as its tab, seen or not: a server that
 * was started there goes on while the user is in another product or in the settings.
 */
export function createTerminals(store: WorkspaceStore, panels: PanelActions) {
  /** By tab: it may be shown again before its shell has started. */
  const starting = new Map<string, Promise<void>>();

  const isOpen = (tab: string) => allTabs(store.getState().panels).some(({ id }) => id === tab);
  const end = (id: string) => void code.call('terminal.close', { id }).catch(() => undefined);

  const open = async (folder: string, tab: string) => {
    const answer: unknown = await code.call('terminal.open', { directory: folder, cols: 80, rows: 20 });
    const pty = isPlainObject(answer) ? optionalString(answer.id) : undefined;
    if (pty === undefined) throw new Error('The terminal did not start.');
    if (isOpen(tab)) panels.changeTabs((other) => (other.id === tab ? { ...other, pty } : other));
    else end(pty);
  };

  return {
    isOpen,
    /** Gives the tab its shell. */
    start(folder: string, tab: string): Promise<void> {
      const known = starting.get(tab);
      if (known) return known;
      const opening = open(folder, tab).finally(() => starting.delete(tab));
      starting.set(tab, opening);
      return opening;
    },
    follow() {
      let running = shells(store.getState().panels);
      watch(
        store,
        (state) => state.panels,
        (next) => {
          const left = shells(next);
          for (const id of running) if (!left.has(id)) end(id);
          running = left;
        },
      );
      code.onEvent((name, data) => {
        if (name === 'stopped') {
          for (const folder of store.getState().panels.keys()) panels.updateUnasked(folder, restartTerminals);
        }
        if (name !== 'terminal.exit' || !isPlainObject(data)) return;
        panels.changeTabs((tab) =>
          tab.kind === 'terminal' && tab.pty === data.id && !tab.exited ? { ...tab, exited: true } : tab,
        );
      });
      // A page that is left, as at signing out, takes nothing down; what runs would go on out of reach.
      window.addEventListener('pagehide', () => running.forEach(end));
    },
  };
}

type Panels = ReadonlyMap<string, SidePanelState>;

const allTabs = (panels: Panels) => Array.from(panels.values()).flatMap(({ tabs }) => tabs);

function shells(panels: Panels): Set<string> {
  return new Set(allTabs(panels).flatMap((tab) => (tab.kind === 'terminal' && tab.pty ? [tab.pty] : [])));
}
