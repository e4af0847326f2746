import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { persistent } from '@varnok/shell/lib/storage';
import {
  EMPTY_SIDE_PANEL,
  type SidePanelState,
  type SidePanelTab,
  type SideQuestion,
  sidePanelTabKinds,
} from './panel-tabs';

const STORED_KEY = 'varnok-code-panels-v1';
const CUT_OFF = 'The answer was interrupted.';

type Panels = ReadonlyMap<string, SidePanelState>;

/** What comes back after a reload or a restart. */
export function panelsToStore(panels: Panels): Record<string, SidePanelState> {
  return Object.fromEntries(
    [...panels].flatMap(([folder, panel]) => {
      const tabs = panel.tabs.filter(({ kind }) => sidePanelTabKinds[kind].lives === 'stored');
      if (tabs.length === 0) return panel.open ? [[folder, EMPTY_SIDE_PANEL]] : [];
      const active = tabs.some(({ id }) => id === panel.active) ? panel.active : tabs[0]?.id;
      return [[folder, { open: panel.open, tabs, active }]];
    }),
  );
}

export const storePanels = (panels: Panels) => void persistent.writeJson(STORED_KEY, panelsToStore(panels));

export function readStoredPanels(stored: unknown = persistent.readJson(STORED_KEY)): Panels {
  if (!isPlainObject(stored)) return new Map();
  return new Map(
    Object.entries(stored).flatMap(([folder, panel]) => {
      if (!isPlainObject(panel) || !Array.isArray(panel.tabs)) return [];
      const tabs = panel.tabs
        .filter(isStoredTab)
        .map((tab) => (tab.kind === 'side' ? { ...tab, asked: readAsked(tab.asked) } : tab));
      const active = tabs.find(({ id }) => id === panel.active)?.id ?? tabs[0]?.id;
      return [[folder, { open: panel.open === true && tabs.length > 0, tabs, active }]];
    }),
  );
}

function isStoredTab(tab: unknown): tab is SidePanelTab {
  if (!isPlainObject(tab) || typeof tab.id !== 'string') return false;
  const [, kind] = Object.entries(sidePanelTabKinds).find(([name]) => name === tab.kind) ?? [];
  return kind?.lives === 'stored' && (kind.needs === null || typeof tab[kind.needs] === 'string');
}

function readAsked(asked: unknown): SideQuestion[] {
  if (!Array.isArray(asked)) return [];
  return asked.filter(isPlainObject).map(({ session, question, answer, failed }) => ({
    session: optionalString(session),
    question: String(question),
    // Who waited for it has gone with the last page.
    ...(typeof answer === 'string' ? { answer, failed: failed === true } : { answer: CUT_OFF, failed: true }),
  }));
}
