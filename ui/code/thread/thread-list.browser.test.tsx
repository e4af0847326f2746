import type { SessionView } from '@varnok/desktop/shared/session-records';
import { show } from '@varnok/shell/testing/show';
import type { Bookmark } from '@varnok/shell/thread/left-place';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { buildTurns } from '../turns/build-turns';
import { ThreadList } from './thread-list';

/* Messages oldest first, as they come to be. */

type Raw = Record<string, unknown>;
const time = { created: 60_000, completed: 125_000 };
const asked = (id: string, text: string): Raw => ({ type: 'user', id: `msg_${id}`, text, time });
const wrote = (id: string, text: string): Raw => {
  return { type: 'assistant', id, content: [{ type: 'text', id: 't', text }], time };
};
const read = (id: string, ...paths: string[]): Raw => {
  const content = paths.map((path) => ({
    type: 'tool',
    id: path,
    name: 'read',
    state: { status: 'completed', input: { path } },
  }));
  return { type: 'assistant', id, content, time };
};
const ended: Raw = { type: 'idle', outcome: 'succeeded', time: { created: 125_000 } };
const lines = (count: number) => Array.from({ length: count }, (_, at) => `Line ${at + 1}.`).join('\n\n');

const actions = { rewind: vi.fn(), fork: vi.fn(), resume: vi.fn(async () => undefined) };
const branch = { directory: '/work', session: 's', children: [], avatars: new Map() };
let update: (messages: Raw[], working?: boolean, more?: Raw) => void = () => undefined;

let bookmark: Bookmark = { place: undefined };

function Session({ first }: { first: Raw[] }) {
  const [state, setState] = useState({ messages: first, working: false, more: {} });
  update = (messages, working = false, more = {}) => flushSync(() => setState({ messages, working, more }));
  const empty = { status: 'ready', session: { id: 's' }, liveText: {}, toolProgress: {}, permissions: [], forms: [] };
  const view = { ...empty, inbox: [], ...state.more, messages: state.messages.toReversed() } as unknown as SessionView;
  return (
    <div className="pane" style={{ display: 'flex', flexDirection: 'column', height: 400, position: 'relative' }}>
      <ThreadList
        conversation="s"
        bookmark={bookmark}
        turns={buildTurns(view, '/work')}
        working={state.working}
        view={view}
        models={[]}
        openReview={() => undefined}
        actions={actions}
        branch={branch}
      />
    </div>
  );
}

const thread = () => document.querySelector<HTMLElement>('.thread') ?? document.body;
const distance = () => thread().scrollHeight - thread().scrollTop - thread().clientHeight;
const jump = page.getByRole('button', { name: 'Jump to latest' });
const painted = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
/** Where a text stands on the screen. */
const topOf = (text: string) => page.getByText(text, { exact: true }).element().getBoundingClientRect().top;

beforeEach(() => {
  vi.clearAllMocks();
  bookmark = { place: undefined };
});

test('whoever comes back goes on reading where they were, also in the middle of a long turn', async () => {
  const turns = Array.from({ length: 20 }, (_, at) => [asked(`${at}`, `Question ${at}`), wrote(`a${at}`, lines(30))]);
  const content = <Session first={turns.flat()} />;
  const place = document.body.appendChild(document.createElement('div'));
  const visit = () => {
    const root = createRoot(place);
    flushSync(() => root.render(content));
    return root;
  };
  const first = visit();
  await painted();
  thread().scrollTop = thread().scrollHeight / 2;
  await painted();
  await painted();
  const seen = () => {
    const { top } = thread().getBoundingClientRect();
    const line = [...thread().querySelectorAll('p')].find((one) => one.getBoundingClientRect().top >= top);
    return [line?.closest('.turn')?.id, line?.textContent, line?.getBoundingClientRect().top];
  };
  const before = seen();
  first.unmount();
  const second = visit();
  expect(seen()).toEqual(before);
  await painted();
  expect(seen()).toEqual(before);
  second.unmount();
  place.remove();
});

test('follows what is new until the user reads something else, and then never moves it', async () => {
  const request = asked('1', 'Write');
  await show(<Session first={[request, wrote('a', lines(40))]} />);
  expect(distance()).toBeLessThanOrEqual(1);
  update([request, wrote('a', lines(60))], true);
  expect(distance()).toBeLessThanOrEqual(1);
  await expect.element(jump).not.toBeInTheDocument();

  thread().scrollTop -= 300;
  await painted();
  const before = topOf('Line 50.');
  update([request, wrote('a', lines(90))], true);
  await painted();
  expect(topOf('Line 50.')).toBe(before);

  // Something above what is read becomes longer, too.
  update([asked('1', `Write\n${'and more\n'.repeat(9)}`), wrote('a', lines(90))], true);
  await painted();
  expect(topOf('Line 50.')).toBe(before);

  await jump.click();
  expect(distance()).toBeLessThanOrEqual(1);
  expect(document.activeElement).toBe(thread());
  update([request, wrote('a', lines(95))], true);
  expect(distance()).toBeLessThanOrEqual(1);
});

test('folds the way to an answer once that is there', async () => {
  const work = [asked('1', 'Why?'), wrote('a', 'Let me look.'), read('b', 'one.ts', 'two.ts')];
  await show(<Session first={work} />);
  update(work, true);
  await expect.element(page.getByText('Let me look.')).toBeVisible();
  await expect.element(page.getByText('Explored 2 files')).toBeVisible();

  update([...work, wrote('c', 'Because.'), ended]);
  await expect.element(page.getByText('Because.')).toBeVisible();
  await expect.element(page.getByText('Let me look.')).not.toBeInTheDocument();
  await page.getByText('Worked for 1m 5s').click();
  await page.getByText('Explored 2 files').click();
  await expect.element(page.getByText('one.ts')).toBeVisible();
});

test('says of a command that it runs only once it may', async () => {
  const state = { status: 'running', input: { command: 'npm test' } };
  const content = [
    { type: 'tool', id: 'call', name: 'shell', state },
    { type: 'tool', id: 'next', name: 'shell', state: { status: 'queued', input: { command: 'npm publish' } } },
  ];
  const work = [asked('1', 'Check it'), { type: 'assistant', id: 'a', content, time: { created: 60_000 } }];
  const permission = { id: 'p', action: 'shell', source: { type: 'tool', messageID: 'a', id: 'call' } };
  await show(<Session first={work} />);
  update(work, true, { permissions: [permission] });
  await expect.element(page.getByRole('status', { name: 'Waiting for approval…' })).toBeVisible();
  await expect.element(page.getByText('npm test')).not.toBeInTheDocument();
  update(work, true);
  await expect.element(page.getByText('npm test').first()).toBeVisible();
  await expect.element(page.getByText('npm publish')).not.toBeInTheDocument();
});

test('leaves open what the user reads when the answer comes', async () => {
  const work = [asked('1', 'Why?'), wrote('a', lines(60)), read('b', 'one.ts', 'two.ts')];
  await show(<Session first={work} />);
  update(work, true);
  thread().scrollTop -= 400;
  await painted();
  const before = topOf('Line 50.');
  update([...work, wrote('c', 'Because.'), ended]);
  await painted();
  expect(topOf('Line 50.')).toBe(before);
});

test('draws a long session as far as it is seen, without a jump on the way up', async () => {
  const messages = Array.from({ length: 80 }, (_, at) => [
    asked(`${at}`, `Request ${at}`),
    wrote(`a${at}`, lines(at % 7)),
    ended,
  ]);
  await show(<Session first={messages.flat()} />);
  await expect.element(page.getByText('Request 79', { exact: true })).toBeVisible();
  await expect.poll(() => document.querySelectorAll('.turn').length).toBe(80);
  expect(document.querySelectorAll('.request').length).toBeLessThan(40);

  for (let step = 0; step < 12; step += 1) {
    const seen = [...document.querySelectorAll('.request')].find(
      (request) => request.getBoundingClientRect().top > 100,
    );
    const top = seen?.getBoundingClientRect().top ?? 0;
    thread().scrollTop -= 120;
    await painted();
    expect(Math.abs((seen?.getBoundingClientRect().top ?? 0) - top - 120)).toBeLessThanOrEqual(1);
  }

  // Faster than turns are drawn.
  const first = document.querySelector('.turn:not(.waiting)');
  const topOfFirst = () => Math.round((first?.getBoundingClientRect().top ?? 0) - thread().getBoundingClientRect().top);
  thread().scrollTop += topOfFirst() - 200;
  await painted();
  expect(topOfFirst()).toBe(200);
});

test('lets go of turns far away, but for what the user has opened there, and leaves no gap on the way back', async () => {
  const turns = Array.from({ length: 40 }, (_, at) => [
    asked(`${at}`, `Ask ${at}`),
    read(`r${at}`, 'one.ts', 'two.ts'),
    wrote(`a${at}`, lines(20)),
    ended,
  ]);
  await show(<Session first={turns.flat()} />);
  const drawn = () => [...document.querySelectorAll('.turn:not(.waiting)')].map(({ id }) => id);
  const turnAt = (at: number) => document.getElementById(`code-turn-msg_${at}`);
  turnAt(38)?.querySelector<HTMLElement>('summary')?.click();
  const heights = new Map<string, number>();
  while (thread().scrollTop > 0) {
    thread().scrollTop -= 300;
    await painted();
    for (const turn of document.querySelectorAll('.turn')) {
      const { top, bottom, height } = turn.getBoundingClientRect();
      if (bottom > 0 && top < 400) expect(turn.className).toBe('turn');
      if (turn.className === 'turn') heights.set(turn.id, height);
    }
  }
  await expect.poll(() => drawn().length).toBeLessThan(14);
  expect(drawn()).toContain('code-turn-msg_38');
  expect(turnAt(20)?.className).toBe('turn waiting');
  expect(turnAt(20)?.getBoundingClientRect().height).toBe(heights.get('code-turn-msg_20'));
});

test('leads to any turn by its mark, with the keyboard too', async () => {
  const messages = Array.from({ length: 20 }, (_, at) => [
    asked(`${at}`, `Request ${at}`),
    wrote(`a${at}`, lines(9)),
    ended,
  ]);
  await show(<Session first={messages.flat()} />);
  const marks = page.getByRole('navigation', { name: 'Turns' }).getByRole('button');
  await expect.element(marks.nth(19)).toHaveAttribute('aria-current', 'location');

  await marks.nth(3).click();
  await painted();
  await expect.element(marks.nth(3)).toHaveAttribute('aria-current', 'location');
  const turn = document.getElementById('code-turn-msg_3')?.getBoundingClientRect().top ?? 0;
  expect(Math.round(turn - thread().getBoundingClientRect().top)).toBe(24);

  await userEvent.keyboard('{End}{ArrowUp}');
  await expect.element(marks.nth(18)).toHaveFocus();
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('Request 18Line 1.');
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('tooltip')).not.toBeInTheDocument();

  const newest = asked('new', 'And now?');
  update([...messages.flat(), newest], true);
  update([...messages.flat(), newest, wrote('b', 'That is all.'), ended]);
  await marks.nth(20).hover();
  await expect.element(page.getByRole('tooltip')).toHaveTextContent('And now?That is all.');
});

test('offers to go on after a failure, and what can be done with a message only while nothing runs', async () => {
  const error = { type: 'provider.timeout', code: 'varnok_timeout' };
  const messages = [asked('1', 'Go'), { ...wrote('a', 'Half'), error }, { ...ended, outcome: 'failed' }];
  await show(<Session first={messages} />);
  await page.getByRole('button', { name: 'Retry' }).click();
  expect(actions.resume).toHaveBeenCalledOnce();
  await page.getByText('Go', { exact: true }).hover();
  await page.getByRole('button', { name: 'Fork from this message' }).click();
  expect(actions.fork).toHaveBeenCalledWith('msg_1');

  update(messages, true);
  await expect.element(page.getByRole('button', { name: 'Retry' })).not.toBeInTheDocument();
  await expect.element(page.getByRole('button', { name: 'Fork from this message' })).not.toBeInTheDocument();
});
