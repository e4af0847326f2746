/*
 * Runs window captures from the trigger to the report against a pretend desktop. `desktop` holds
 * the open windows, key presses and faults that the helper process sees, while `windows` stands in
 * for the system calls of the app itself. Tests change one of them and then poll `reports` or
 * `statuses`, because the helper answers in its own time. The last test leaves the helper out and
 * follows a finished picture to its card.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  CASHBOOK,
  type Desktop,
  installHelper,
  NOTES,
  OWN_PROCESS,
  type TestDesktop,
  testDesktop,
} from '../../../../tests/support/windows-desktop';
import { type TestWindows, testWindows } from '../../../../tests/support/windows-only';
import type { Appshot, AppshotStatus } from '../shared/desktop-records';
import { defaultPreferences } from '../shared/preferences';
import { windowsHelper } from '../windows-helper';
import { type Appshots, type CaptureReport, createAppshots } from './appshots';
import { appshotDestinations } from './destinations';
import { createAppshotFlight, flightMs } from './flight';

let folder: string;
let desktop: TestDesktop;
let windows: TestWindows;
let appshots: Appshots;
let preferences: ReturnType<typeof defaultPreferences>['appshots'];
let statuses: AppshotStatus[];
let reports: CaptureReport[];
const shot = vi.fn();

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'varnok-appshots-'));
  await installHelper(folder);
  desktop = await testDesktop(folder);
  // The helper is a process of its own and learns from the environment where the desktop is, so
  // this has to be set before it starts.
  vi.stubEnv('HELPER_DESKTOP', desktop.file);
  windows = testWindows(OWN_PROCESS);
  preferences = { ...defaultPreferences().appshots };
  [statuses, reports] = [[], []];
  shot.mockClear();
  appshots = createAppshots({
    system: { windows, helper: windowsHelper({ packaged: false, folder, resources: folder }, windows) },
    // Read through a function, so a test can change `preferences` and call `apply` to have it take
    // effect.
    preferences: () => preferences,
    pressed: () => undefined,
    shot,
    captured: (report) => reports.push(report),
    changed: (status) => statuses.push(status),
    log: () => undefined,
  });
});
afterEach(async () => {
  // What runs from the folder is closed before the folder is removed.
  appshots.close();
  await windows.end();
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Moves the app's window to the start of the list, which is the front: Notes, Cashbook becomes
 * Cashbook, Notes. The app has to be open, since an index of -1 would make `splice` take the last
 * window.
 */
const bring = (app: string) =>
  desktop.change(({ windows: open }) => {
    open.unshift(
      ...open.splice(
        open.findIndex((window) => window.app === app),
        1,
      ),
    );
  });
/**
 * A count and not a flag, so that a second press differs from the first.
 */
const pressAlt = () => desktop.change((open) => void (open.presses += 1));
const fault = (next: Desktop['fault']) => desktop.change((open) => void (open.fault = next));
/**
 * `apply` returns before the helper is ready, so the status has to be polled.
 */
async function ready(): Promise<void> {
  appshots.apply();
  await expect.poll(() => appshots.status()).toEqual({ state: 'ready' });
}

test('the hotkey takes the window in front, and our own one never', async () => {
  await ready();
  // This one is to leave no report; the single report expected below belongs to the key press.
  appshots.capture();
  // Answered after it.
  await appshots.recent();
  await bring('Cashbook');
  await pressAlt();
  await expect.poll(() => reports).toHaveLength(1);
  expect(reports).toMatchObject([
    { current: false, appshot: { app: 'Cashbook', title: CASHBOOK.title, text: CASHBOOK.text, complete: true } },
  ]);
  expect(shot.mock.calls).toEqual([[CASHBOOK.area]]);

  preferences.shortcut = 'ctrl-alt-space';
  appshots.apply();
  expect(appshots.status()).toEqual({ state: 'ready' });
  // This shortcut is pressed through `windows`, not through the desktop that the helper watches.
  expect(windows.press('Control+Alt+Space')).toBe(true);
  await expect.poll(() => reports).toHaveLength(2);
  // Applying again has to claim the shortcut anew, which fails now that it is listed as taken.
  windows.taken.add('Control+Alt+Space');
  appshots.apply();
  expect(appshots.status()).toEqual({ state: 'failed', error: 'Another app already uses Ctrl+Alt+Space.' });
  preferences.enabled = false;
  appshots.apply();
  expect([appshots.status(), await appshots.recent()]).toEqual([{ state: 'off' }, null]);
});

test('the add menu offers the application used last, once', async () => {
  await ready();
  // Each question gives out a new id and voids the one before, so only the second can be captured,
  // and only once.
  const stale = await appshots.recent();
  const recent = await appshots.recent();
  expect(recent).toMatchObject({ app: 'Cashbook', icon: expect.any(String) });
  const again = 'Open the add menu again to find the last app.';
  expect(() => appshots.captureRecent(stale?.id)).toThrow(again);
  appshots.captureRecent(recent?.id);
  expect(() => appshots.captureRecent(recent?.id)).toThrow(again);
  await expect.poll(() => reports).toMatchObject([{ current: true, appshot: { app: 'Cashbook' } }]);
});

test('a helper that hangs or dies says so, and the next capture works', async () => {
  await ready();
  // The helper keeps silent about this capture, so the report can only come from the restart.
  await fault({ action: 'capture', kind: 'silence' });
  appshots.capture(CASHBOOK.hwnd);
  // Its answer comes at once, not after the time that a window may take.
  appshots.restart();
  await expect.poll(() => reports).toEqual([{ current: false, error: 'The appshot helper stopped.' }]);
  await expect.poll(() => appshots.status()).toEqual({ state: 'ready' });
  // A helper that ends by itself leaves the state failed, unlike one that was restarted.
  await fault({ action: 'capture', kind: 'die' });
  appshots.capture(CASHBOOK.hwnd);
  await expect.poll(() => appshots.status()).toEqual({ state: 'failed', error: 'The appshot helper stopped (3).' });
  await fault(undefined);
  await desktop.change(({ windows: open }) => void (open[1] = { ...CASHBOOK, image: 'none' }));
  // No restart comes before this, so the capture itself has to bring a helper back. An error about
  // the picture shows that the new one answered.
  appshots.capture(CASHBOOK.hwnd);
  await expect.poll(() => reports.at(-1)).toMatchObject({ error: 'The window gave no picture. Try again.' });
  await rm(join(folder, 'native'), { recursive: true });
  appshots.restart();
  // Read without polling: a missing helper is noticed within `restart`.
  expect(appshots.status()).toEqual({
    state: 'failed',
    error: 'The appshot helper is missing from this installation.',
  });
});

test('a picture flies from its window to its card, over both displays', async () => {
  const flight = createAppshotFlight(windows);
  const sent: (Appshot | { error: string })[] = [];
  const openCode = vi.fn();
  const { captured, land } = appshotDestinations({
    windows,
    flight,
    toJpeg: async (picture) => picture,
    window: () => ({ contentBounds: { x: 10, y: 40, width: 1200, height: 700 } }),
    preferences: () => preferences,
    openCode,
    send: (capture) => sent.push(capture),
  });
  const { image } = await desktop.read();
  const { app, title, area } = NOTES;
  const appshot = { app, title, image, icon: null, text: '', complete: true, ...area };
  captured({ current: true, appshot });
  // A capture for the current place is sent on without opening the code view.
  expect([sent, openCode.mock.calls.length]).toMatchObject([[{ destination: 'current' }], 0]);
  captured({ current: false, appshot });
  // The window's position is divided by 1.5 and then counted from the content's corner at 10, 40:
  // x is 1280 + 80 - 10 = 1350, y about 26.7.
  const from = { x: 1280 + 120 / 1.5 - 10, y: 100 / 1.5 - 40, width: 600, height: 400 };
  // The capture before it used up no number, so this flight is the first.
  expect(sent[1]).toMatchObject({ destination: 'automatic', flight: 1, from });
  expect(openCode).toHaveBeenCalledOnce();

  flight.prepare();
  const card = { x: 300, y: 600, width: 132, height: 88 };
  const overlays = () => windows.overlays('Varnok appshot');
  // One overlay for each display, as the picture may cross from one to the other.
  await expect.poll(overlays).toHaveLength(2);
  // The flight is over by the time `land` can be checked, so an observer set up beforehand notes
  // each change of style. `flightvisible` is the class `flight` joined to the visibility
  // `visible`.
  const watch = `window.seen = [];
    new MutationObserver(([{ target }]) => seen.push(target.className + target.style.visibility))
      .observe(document.body, { subtree: true, attributeFilter: ['style'] })`;
  for (const { page } of overlays()) await page.evaluate(watch);
  await land(1, card);
  for (const { page } of overlays()) expect(await page.evaluate('seen.at(-1)')).toBe('flightvisible');
  await expect.poll(() => overlays().map(({ visible }) => visible)).toEqual([false, false]);
  // It has landed already.
  await land(1, card);
  expect(overlays().map(({ visible }) => visible)).toEqual([false, false]);

  // With reduced motion the capture still gets its number, 2, but landing it shows no overlay.
  windows.reducedMotion = true;
  captured({ current: false, appshot });
  await land(2, card);
  expect(overlays().map(({ visible }) => visible)).toEqual([false, false]);
  const at = (x: number) => ({ x, y: 0, width: 10, height: 10 });
  // Both rectangles have the same size, so only the distance counts: none at all still takes 620,
  // and 400 takes 660.
  expect([0, 400, 2000].map((distance) => flightMs(at(0), at(distance)))).toEqual([620, 660, 1050]);
  flight.close();
});
