import { expect, test } from 'vitest';
import {
  closeSidePanelTab,
  EMPTY_SIDE_PANEL,
  openSidePanelTab,
  restartTerminals,
  type SidePanelState,
  type SidePanelTab,
  type TabContent,
  tabTitle,
} from './panel-tabs';
import { panelsToStore, readStoredPanels } from './stored-panels';

/** A panel with these tabs, the last one active. */
const panelOf = (...tabs: TabContent[]) => tabs.reduce((state, tab) => openSidePanelTab(state, tab), EMPTY_SIDE_PANEL);
const kinds = ({ tabs }: SidePanelState) => tabs.map(({ kind }) => kind);
const activeTab = ({ tabs, active }: SidePanelState) => tabs.find(({ id }) => id === active);

test('what is open already is shown instead of opened again', () => {
  const panel = panelOf({ kind: 'changes', turn: 'a' }, { kind: 'file', path: '/shop/Cart.ts' }, { kind: 'terminal' });
  const file = openSidePanelTab(panel, { kind: 'file', path: '/shop/Cart.ts' });
  expect([kinds(file), activeTab(file)]).toEqual([kinds(panel), panel.tabs[1]]);
  // Two files, except on Windows.
  expect(kinds(openSidePanelTab(panel, { kind: 'file', path: '/shop/cart.ts' }))).toHaveLength(4);
  // The review of another turn takes the place of the one before.
  const changes = openSidePanelTab(panel, { kind: 'changes', file: 'cart.ts' });
  expect(activeTab(changes)).toEqual({ id: panel.tabs[0]?.id, kind: 'changes', file: 'cart.ts' });
  expect(kinds(openSidePanelTab(panel, { kind: 'terminal' }))).toEqual(['changes', 'file', 'terminal', 'terminal']);
});

test('the launch page becomes what is chosen on it', () => {
  const panel = panelOf({ kind: 'side' }, { kind: 'new' });
  expect(openSidePanelTab(panel, { kind: 'new' }).tabs).toEqual(panel.tabs);
  expect(kinds(openSidePanelTab(panel, { kind: 'terminal' }))).toEqual(['side', 'terminal']);
  const elsewhere = { ...panel, active: panel.tabs[0]?.id };
  expect(kinds(openSidePanelTab(elsewhere, { kind: 'terminal' }))).toEqual(['side', 'new', 'terminal']);
});

test('closing a tab leads to its left neighbour, and the last one closes the panel', () => {
  const panel = panelOf({ kind: 'changes' }, { kind: 'side' }, { kind: 'terminal' });
  const [changes = '', side = '', terminal = ''] = panel.tabs.map(({ id }) => id);
  expect(closeSidePanelTab(panel, terminal).active).toBe(side);
  expect(closeSidePanelTab({ ...panel, active: changes }, changes).active).toBe(side);
  expect(closeSidePanelTab(panel, changes).active).toBe(terminal);
  expect(closeSidePanelTab(panel, 'unknown')).toBe(panel);
  expect(closeSidePanelTab(panelOf({ kind: 'side' }), panelOf({ kind: 'side' }).tabs[0]?.id ?? '').open).toBe(true);
  const lone = panelOf({ kind: 'side' });
  expect(closeSidePanelTab(lone, lone.tabs[0]?.id ?? '')).toEqual(EMPTY_SIDE_PANEL);
});

test('terminals are numbered only when there are several, and begin anew after the host has ended', () => {
  const panel = panelOf({ kind: 'terminal', pty: 'p1' }, { kind: 'side' }, { kind: 'terminal', pty: 'p2' });
  const titles = (state: SidePanelState) => state.tabs.map((tab: SidePanelTab) => tabTitle(tab, state.tabs));
  expect(titles(panel)).toEqual(['Terminal 1', 'Side question', 'Terminal 2']);
  expect(titles(closeSidePanelTab(panel, panel.tabs[2]?.id ?? ''))).toEqual(['Terminal', 'Side question']);
  const restarted = restartTerminals(panel);
  expect(restarted.tabs[0]).toEqual({ id: expect.not.stringMatching(`^${panel.tabs[0]?.id}$`), kind: 'terminal' });
  expect([restarted.tabs[1], activeTab(restarted)]).toEqual([panel.tabs[1], restarted.tabs[2]]);
});

test('a reload brings back what can live on', () => {
  const source = { id: 's', kind: 'Image' as const, name: 'cart.png' };
  const answered = { session: 'a', question: 'Is it tested?', answer: 'Yes.' };
  const asked = [answered, { session: 'a', question: 'Is it fast?' }];
  const panels = new Map([
    ['/shop', panelOf({ kind: 'changes' }, { kind: 'side', asked }, { kind: 'source', source })],
    ['/menu', panelOf({ kind: 'terminal' })],
    ['/closed', { ...panelOf({ kind: 'agent', child: 'c' }), open: false }],
  ]);
  const stored = JSON.parse(JSON.stringify(panelsToStore(panels)));
  expect(Object.keys(stored)).toEqual(['/shop', '/menu']);
  const shop = readStoredPanels(stored).get('/shop');
  expect([shop && kinds(shop), shop?.open, shop && activeTab(shop)?.kind]).toEqual([
    ['changes', 'side'],
    true,
    'changes',
  ]);
  expect(shop?.tabs[1]).toMatchObject({
    asked: [answered, { question: 'Is it fast?', answer: 'The answer was interrupted.', failed: true }],
  });
  expect(readStoredPanels(stored).get('/menu')).toEqual({ ...EMPTY_SIDE_PANEL, active: undefined });
});

test.each([
  ['text', new Map()],
  [{ '/shop': 3, '/menu': { tabs: [{ kind: 'side' }, { id: 'a', kind: 'unheard' }] } }, new Map([['/menu', 0]])],
])('stored panels of any shape are read: %j', (stored, counts) => {
  expect(new Map([...readStoredPanels(stored)].map(([folder, { tabs }]) => [folder, tabs.length]))).toEqual(counts);
});
