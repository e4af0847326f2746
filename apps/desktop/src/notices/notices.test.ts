/*
 * Checks which changes of a session become notices, and which of those are shown. The table and
 * the nonsense test send views through a real notifier by way of play, which collects what it
 * tells. The last test calls the function from createShowNotice directly, with a fake notify in
 * place of the system's.
 */
import { expect, test, vi } from 'vitest';
import type { CodeNewsName } from '../shared/code-protocol';
import { defaultPreferences } from '../shared/preferences';
import { type CodeNotice, createCodeNotifier } from './code-notifier';
import { createShowNotice } from './show-notice';

interface Step {
  working?: boolean;
  waiting?: number;
  view?: object;
  name?: CodeNewsName;
}
const session = { id: 'ses_1', title: ' Fix the build ' };

/** The notices after a first view and the given steps. */
function play(steps: Step[]) {
  const notices: CodeNotice[] = [];
  const notifier = createCodeNotifier((notice) => notices.push(notice));
  // A step that says nothing stands for a session at work with nothing waiting. An empty first
  // step is therefore the state that later steps are compared with, as a first view alone gives no
  // notice.
  for (const { working = true, waiting = 0, view, name = 'view' } of steps) {
    const forms = Array.from({ length: waiting }, () => ({}));
    // The step's own view is spread last, so it can replace the session, the status or the forms.
    notifier.event(name, { directory: '/home/me/app/', working, view: { session, status: 'ready', forms, ...view } });
  }
  return { notifier, told: notices.map(({ kind, body }) => `${kind}: ${body}`), notices };
}

// In the second case waiting goes 0, 1, 2, 1: two rises give two notices, and the fall gives none.
// After a lost connection the session is already stored as not working, so the last step ends
// nothing. "stopped" empties the map, which makes the next view a first one again.
test.each<[string, Step[], string[]]>([
  ['a first view that waits', [{ waiting: 1 }], []],
  [
    'one question more, then one less',
    [{}, { waiting: 1 }, { waiting: 2 }, { waiting: 1 }],
    ['input: Code needs your input.', 'input: Code needs your input.'],
  ],
  ['the end, told in part', [{}, { working: false, name: 'view.part' }], ['finished: The task is finished.']],
  ['an end with a question', [{}, { working: false, waiting: 1 }], ['input: Code needs your input.']],
  [
    'a failure',
    [{}, { working: false, view: { executionFailed: true } }],
    ['finished: The task stopped with an error.'],
  ],
  ['a stop', [{}, { working: false, view: { messages: [{ type: 'idle', outcome: 'interrupted' }] } }], []],
  ['a lost connection', [{}, { working: false, view: { status: 'error' } }, { working: false }], []],
  ['a new host', [{}, { name: 'stopped' }, { working: false }], []],
])('%s', (_, steps, expected) => {
  expect(play(steps).told).toEqual(expected);
});

test('nonsense is ignored, a session without a title goes by its folder', () => {
  const { notifier, notices } = play([{}, { working: false, view: { session: { id: 'ses_1', title: ' ' } } }]);
  expect(notices).toMatchObject([{ title: 'app', directory: '/home/me/app/', session: 'ses_1' }]);
  // Each of these returns before anything is stored, so the finished ses_1 stays the only session.
  for (const data of [null, 4, {}, { directory: '/a', view: { session: null } }]) notifier.event('view', data);
  expect(notifier.working()).toBe(false);
  expect(play([{}]).notifier.working()).toBe(true);
});

test('preferences, what the user sees and length decide what is shown', () => {
  // The same object is returned at each call, so changing it below takes effect at once.
  const preferences = defaultPreferences().notifications;
  const notify = vi.fn();
  let seen = '/code';
  const show = createShowNotice({ preferences: () => preferences, seen: () => seen, notify });
  const click = () => {};
  show({ kind: 'finished', title: 'a', body: 'b' }, click);
  // A finished notice belongs to /code, so with /chat in sight it is no longer held back.
  seen = '/chat';
  preferences.chat = false;
  show({ kind: 'chat', title: 'a', body: 'b' }, click);
  expect(notify).not.toHaveBeenCalled();
  show({ kind: 'finished', title: 't'.repeat(130), body: 'b'.repeat(250) }, click);
  expect(notify.mock.calls).toEqual([[{ title: 't'.repeat(120), body: 'b'.repeat(240), silent: true }, click]]);
});
