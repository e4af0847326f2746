import type { QueuedAppshot } from '@varnok/shell/appshots/appshot-queue';
import { show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { newCanvas } from '../../images/paint-marks';
import { appshotIconOf, rememberAppshotIcon } from './appshot-icons';
import { AppshotStrip } from './appshot-strip';
import { SentAttachments } from './sent-attachments';

const land = vi.fn();
let picture = '';
beforeEach(async () => {
  land.mockReset().mockResolvedValue(undefined);
  bridge.appshots.land = land;
  const canvas = newCanvas(40, 30);
  canvas.fillRect(0, 0, 40, 30);
  const file = await canvas.canvas.convertToBlob();
  picture = btoa(String.fromCharCode(...new Uint8Array(await file.arrayBuffer())));
});

const shot = (app: string, more: Partial<QueuedAppshot> = {}): QueuedAppshot => ({
  id: crypto.randomUUID(),
  app,
  title: 'To do',
  image: picture,
  text: 'Buy milk',
  icon: null,
  complete: true,
  sound: true,
  destination: 'automatic',
  ...more,
});
const card = (name: string) => page.getByRole('button', { name: `View appshot of ${name}` });

test('a capture flies onto its card, once', async () => {
  let arrive = () => {};
  land.mockReturnValue(new Promise<void>((resolve) => (arrive = resolve)));
  const notes = shot('Notes', { flight: 7 });
  await show(<AppshotStrip shots={[notes]} remove={() => undefined} />);
  const frame = document.querySelector<HTMLElement>('.appshot > button');
  await expect.poll(() => land).toHaveBeenCalledOnce();
  const { x, y, width, height } = frame?.getBoundingClientRect() ?? new DOMRect();
  expect([land.mock.calls[0], frame?.checkVisibility({ visibilityProperty: true })]).toEqual([
    [7, { x, y, width, height }],
    false,
  ]);
  arrive();
  await expect.element(card('Notes')).toBeVisible();
  expect(frame?.getAnimations().length).toBe(1);

  // Back after a failed send, it just stands there.
  await show(<AppshotStrip shots={[notes]} remove={() => undefined} />);
  expect(
    card('Notes')
      .elements()
      .every((each) => each.checkVisibility({ visibilityProperty: true })),
  ).toBe(true);
  expect(land).toHaveBeenCalledOnce();
});

test('a card shows after four seconds, whatever becomes of the flight', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  land.mockReturnValue(new Promise(() => undefined));
  await show(<AppshotStrip shots={[shot('Mail', { flight: 8 })]} remove={() => undefined} />);
  const frame = document.querySelector<HTMLElement>('.appshot > button');
  const isVisible = () => frame?.checkVisibility({ visibilityProperty: true });
  vi.advanceTimersByTime(3999);
  expect(isVisible()).toBe(false);
  vi.advanceTimersByTime(1);
  expect(isVisible()).toBe(true);
  vi.useRealTimers();
});

test('the icons of the last forty applications are kept for sent messages', () => {
  localStorage.clear();
  for (let at = 0; at < 40; at += 1) rememberAppshotIcon(`App ${at}`, `icon ${at}`);
  rememberAppshotIcon('App 0', 'newer');
  rememberAppshotIcon('Another', 'icon');
  rememberAppshotIcon('Without', null);
  expect(['App 0', 'App 1', 'App 2', 'Another', 'Without', 'constructor'].map(appshotIconOf)).toEqual([
    'newer',
    undefined,
    'icon 2',
    'icon',
    undefined,
    undefined,
  ]);
  localStorage.setItem('varnok-appshot-icons', '{');
  expect(appshotIconOf('App 2')).toBeUndefined();
});

test('a sent message shows what it carried, and opens the zone that its text names', async () => {
  const image = { mime: 'image/png', data: picture };
  const zones = [0, 1].map((zone) => ({
    kind: 'rectangle' as const,
    zone,
    points: [
      [0, 0],
      [5000, 5000],
    ] as [number, number][],
  }));
  const marks = { id: crypto.randomUUID(), width: 40, height: 30, items: zones };
  const sent = { title: 'To do', text: 'Buy milk', complete: true };
  const clear = vi.fn();
  const message = (reference?: { number: number; zone: number }) => (
    <SentAttachments
      appshots={[
        { ...sent, app: 'Mail' },
        { ...sent, app: 'Notes', image },
      ]}
      images={[{ ...image, name: 'a.png', marks, number: 1 }]}
      openReference={reference}
      clearReference={clear}
    />
  );
  await show(message());
  await expect.element(card('Mail')).toBeDisabled();
  await expect.element(page.getByRole('img', { name: 'Marked image' })).toBeVisible();
  await userEvent.click(card('Notes'));
  await expect.element(page.getByText('1 of 2')).toBeVisible();
  await userEvent.keyboard('{Escape}');

  await show(message({ number: 1, zone: 1 }));
  await expect.element(page.getByText('B', { exact: true })).toBeVisible();
  expect(page.getByText('A', { exact: true }).query()).toBeNull();
  clear.mockClear();
  await userEvent.keyboard('{ArrowLeft}');
  expect(clear).toHaveBeenCalledOnce();
});
