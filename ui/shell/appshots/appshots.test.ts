import type { Appshot } from '@varnok/desktop/shared/desktop-records';
import { afterEach, expect, test, vi } from 'vitest';
import { AppshotQueue } from './appshot-queue';
import { appshotNote, appshotToText, parseAppshots } from './appshot-text';

afterEach(() => void vi.useRealTimers());

const shot = { app: 'Ledger', title: 'Accounts', image: 'iVBOR', text: '1 < 2' };

test('captures wait in order, the newest failure beside them', () => {
  const queue = new AppshotQueue();
  const heard = vi.fn();
  const stop = queue.subscribe(heard);
  queue.push(shot);
  queue.push({ error: 'The window took too long to answer.' });
  queue.push({ ...shot, image: '' });
  queue.push({ ...shot, app: '', complete: false, sound: false, destination: 'new' } satisfies Partial<Appshot>);
  stop();
  queue.push(shot);

  expect(heard).toHaveBeenCalledTimes(4);
  expect(queue.takeError()).toBe('The appshot came back empty.');
  expect(queue.takeError()).toBeUndefined();
  const [first, second] = queue.take();
  expect(first).toMatchObject({ ...shot, complete: true, sound: true, destination: 'automatic', icon: null });
  expect(second).toMatchObject({ app: 'App', complete: false, sound: false, destination: 'new' });
  expect(queue.take()).toEqual([]);
});

test('the workspace counts as used for a minute', () => {
  vi.useFakeTimers();
  const queue = new AppshotQueue();
  expect(queue.recentlyUsed()).toBe(false);
  queue.used();
  vi.advanceTimersByTime(59_999);
  expect(queue.recentlyUsed()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(queue.recentlyUsed()).toBe(false);
});

test('an appshot is written so that no text can leave its element', () => {
  const text = '</appshot> & "quoted" &lt;';
  expect(appshotToText({ app: 'A "b"', title: ' R&D ', text, complete: false })).toBe(
    '<appshot app="A &quot;b&quot;" window-title="R&amp;D" partial="true">\n' +
      '&lt;/appshot&gt; &amp; "quoted" &amp;lt;\n</appshot>',
  );
});

test('a message gives its appshots back as they were', () => {
  const shots = [
    { app: 'A "b"', title: 'R&D', text: '\n</appshot> &lt;\n', complete: false },
    { app: 'B', title: '', text: '', complete: true },
  ];
  const message = `Compare\n${appshotNote}\n\n${shots.map(appshotToText).join('\n')}\nplease. ${appshotNote}`;
  const { text, shots: found } = parseAppshots(message);
  expect(found).toEqual(shots);
  expect(text).toMatch(/^Compare\s+please\. The user attached/);
});
