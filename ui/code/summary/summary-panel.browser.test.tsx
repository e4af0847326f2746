/*
 * Walks through the summary panel in a real browser, with answers of the host replaced by a small
 * table. The first test opens progress, context and sources one after another in the same panel,
 * so each part relies on the one before having gone back. The second starts with a single picture
 * and no session view. Elements are found by role and accessible name, so the labels are tested
 * along with the behaviour.
 */
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Turn } from '../turns/turn';
import { SummaryPanel } from './summary-panel';

/**
 * One of two is completed and the other in progress, which gives the label `Progress, 1 of 2. In
 * progress: Close it`.
 */
const todos = [
  { content: 'Find the gap', status: 'completed' },
  { content: 'Close it', status: 'in_progress' },
];
const plan = { type: 'tool', name: 'todowrite', state: { status: 'completed', input: { todos } } };
/**
 * The sum is 15,234, shown as `15.2k`. Of 200,000 that is 7.6 percent, shown as `8% context`.
 */
const tokens = { input: 15_000, output: 234, reasoning: 0 };
/**
 * The id must equal that of an entry in `models`, from which the limit of 200,000 comes.
 */
const model = { providerID: 'varnok', id: 'qwen3' };
const messages = [
  { type: 'assistant', id: 'a', content: [plan], tokens, model },
  { type: 'user', skills: [{ id: 'testing' }] },
];
const picture = (name: string) => ({ mime: 'image/png', data: 'iVBORw0KGgo=', name });
const turn = { id: 'm', text: '', parts: [], files: [], documents: [], blocks: [] };
/**
 * The names run backwards because sources are listed newest first, which puts `a.png` in front.
 * Six pictures with `+2` beside them mean that four are shown.
 */
const turns: Turn[] = [{ ...turn, pictures: ['f', 'e', 'd', 'c', 'b', 'a'].map((name) => picture(`${name}.png`)) }];
const changes = [{ file: 'src/form.ts', patch: '', additions: 5, deletions: 7 }];

/**
 * Shared by both tests and not reset between them, so the check that `close` was called once also
 * counts earlier calls.
 */
const actions = { close: vi.fn(), openChanges: vi.fn(), openSource: vi.fn() };

test('tells where the session stands, and each part opens into more', async () => {
  const answers: Record<string, unknown> = {
    'vcs.branch': 'main',
    'mcp.list': [{ name: 'Files', status: 'connected' }],
  };
  // Set before the panel is shown, so that its first questions find an answer. A method missing
  // from the table gets undefined.
  bridge.code.call = async (method) => answers[method];
  await show(
    <SummaryPanel
      folder="/trees/run-1/orderdesk"
      name="orderdesk"
      view={{ messages } as unknown as SessionView}
      turns={turns}
      models={[{ id: 'qwen3', name: 'Qwen3', context: 200_000 }]}
      changes={changes}
      {...actions}
    />,
  );
  const panel = page.getByRole('dialog', { name: 'Summary' });
  await expect.element(panel).toHaveFocus();
  await expect.element(panel.getByText('main', { exact: true })).toBeVisible();
  await expect.element(panel.getByRole('group', { name: 'Sources' }).getByText('+2')).toBeVisible();

  const progress = panel.getByRole('button', { name: 'Progress, 1 of 2. In progress: Close it' });
  await progress.click();
  await expect.element(panel.getByText('Find the gap')).toBeVisible();
  await panel.getByRole('button', { name: 'Back to summary' }).click();
  // Going back must return the focus to the button that opened the section, so that keyboard users
  // keep their place.
  await expect.element(progress).toHaveFocus();

  await panel.getByRole('button', { name: '8% context' }).click();
  await expect.element(panel.getByText('15.2k of 200k tokens')).toBeVisible();
  await panel.getByRole('button', { name: 'Back to summary' }).click();

  await panel.getByRole('button', { name: 'View all 6 sources' }).click();
  // Nothing is clicked before typing: the search field must have the focus as soon as the gallery
  // opens.
  await userEvent.keyboard('none');
  await expect.element(panel.getByText('No matching sources')).toBeVisible();
  await panel.getByRole('button', { name: 'Clear search' }).click();
  // Again typed without a click, so clearing must leave the focus in the field. The capitals show
  // that case is ignored; only `b.png` contains `b.p`.
  await userEvent.keyboard('B.P');
  await panel.getByRole('button', { name: 'b.png' }).click();
  await panel.getByRole('button', { name: 'Open b.png in side panel' }).click();
  expect(actions.openSource).toHaveBeenCalledWith(expect.objectContaining({ name: 'b.png' }));

  await userEvent.keyboard('{Escape}');
  expect(actions.close).toHaveBeenCalledOnce();
});

// A single picture opens straight into its preview, so the gallery is first seen on the way back.
// The count must then use the singular.
test('whoever goes back from the only picture reads that there is one', async () => {
  const rest = { folder: '/shop', name: 'shop', view: undefined, models: [], changes: [], ...actions };
  await show(<SummaryPanel turns={[{ ...turn, pictures: [picture('a.png')] }]} {...rest} />);
  await page.getByRole('button', { name: 'Open a.png' }).click();
  await page.getByRole('button', { name: 'Back to sources' }).click();
  await expect.element(page.getByText('1 image', { exact: true })).toBeVisible();
});
