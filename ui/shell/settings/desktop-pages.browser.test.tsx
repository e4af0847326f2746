/*
 * Mounts settings pages and the update button in a real browser against a stubbed bridge, and
 * checks what the user sees next to what reaches the bridge. The stubs share snapshot and changes,
 * which are made anew before each test: a write lands in both and a read copies the snapshot.
 * Tests replace single stubs to delay, refuse or reorder answers, or raise bridge events to play
 * the desktop side. What a page reads on mount has to be set up before show.
 */
import { type CodeAppearance, defaultCodeAppearance } from '@varnok/desktop/shared/code-appearance';
import type { PreferencesSnapshot } from '@varnok/desktop/shared/desktop-records';
import { defaultPreferences, type PreferencesChange, readPreferences } from '@varnok/desktop/shared/preferences';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { UpdateButton } from '../layout/update-button';
import { currentCodeAppearance } from '../lib/code-appearance';
import { settled, show } from '../testing/show';
import { bridge, raise } from '../testing/stub-bridge';
import { AboutSettings } from './about';
import { AppearanceSettings } from './appearance';
import { AppshotSettings } from './appshots';
import { GeneralSettings } from './general';
import { NotificationSettings } from './notifications';

let snapshot: PreferencesSnapshot;
let changes: PreferencesChange[];
beforeEach(() => {
  changes = [];
  snapshot = {
    preferences: defaultPreferences(),
    openAtLogin: false,
    version: '1.4.0',
    update: null,
    updates: true,
    development: false,
    appshots: { state: 'ready' },
  };
  // Copies at the time of the call, so a test can still alter snapshot before it shows the page,
  // and the page never holds the object that later writes change.
  bridge.prefs.get = async () => ({ ...snapshot });
  bridge.prefs.set = async (change) => {
    changes.push(change);
    // Replaces the preferences rather than changing them in place, so a copy read earlier keeps
    // its old values.
    snapshot.preferences = readPreferences(change, snapshot.preferences);
    return snapshot.preferences;
  };
});
afterEach(() => {
  // One test switches to fake timers; undoing it here also covers a failure halfway through that
  // test.
  vi.useRealTimers();
  delete document.documentElement.dataset.codeAppearance;
});

/**
 * The exact match keeps a label from also finding a longer one that contains it.
 */
const toggle = (name: string) => page.getByRole('switch', { name, exact: true });
const button = (name: string) => page.getByRole('button', { name });

test('a switch stores its value and shows what is stored', async () => {
  await show(<NotificationSettings />);
  await toggle('Response ready').click();
  await expect.element(toggle('Response ready')).not.toBeChecked();
  // The change carries the one field that was pressed, not the whole set of preferences.
  expect(changes).toEqual([{ notifications: { chat: false } }]);
});

test('two switches pressed one right after the other both count', async () => {
  const { set } = bridge.prefs;
  // The promise runs its function at once, so by the time the test calls save this placeholder has
  // been replaced by the resolver.
  let save = () => {};
  const saved = new Promise<void>((resolve) => {
    save = resolve;
  });
  // A slow disk: the page learns of both only later.
  bridge.prefs.set = (change) => saved.then(() => set(change));
  await show(<NotificationSettings />);
  await toggle('Task finished').click();
  await toggle('Response ready').click();
  // Both presses are made before either save has gone through. The second must not be worked out
  // from a state that lacks the first, or one switch would jump back.
  save();
  await expect.element(toggle('Response ready')).not.toBeChecked();
  await expect.element(toggle('Task finished')).not.toBeChecked();
});

test('a change that can’t be saved says why, and the controls show what holds', async () => {
  const { set } = bridge.prefs;
  const refuse = () => Promise.reject(new Error('The disk is full.'));
  // The shell goes by a change although its file takes none.
  bridge.prefs.set = (change) => set(change).then(refuse);
  bridge.prefs.setOpenAtLogin = refuse;
  const alert = page.getByRole('alert');
  await show(<NotificationSettings />);
  await toggle('Sound').click();
  await expect.element(alert).toHaveTextContent('The disk is full.');
  // The refused press has to be undone on the page: Sound goes back to the value it had before the
  // click.
  await expect.element(toggle('Sound')).toBeChecked();
  // With the working stub back, the same press succeeds and has to take the old alert away as
  // well.
  bridge.prefs.set = set;
  await toggle('Sound').click();
  await expect.element(toggle('Sound')).not.toBeChecked();
  expect(alert.query()).toBeNull();

  await show(<GeneralSettings />);
  await toggle('Open on startup').click();
  await expect.element(alert).toHaveTextContent('The disk is full.');
  await expect.element(toggle('Open on startup')).not.toBeChecked();
});

test('Varnok can’t be opened on startup where nothing is installed', async () => {
  snapshot.development = true;
  await show(<GeneralSettings />);
  await expect.element(toggle('Open on startup')).toBeDisabled();
  await expect.element(page.getByText('Available in an installed Varnok.')).toBeVisible();
});

test('a page whose settings can’t be read says why', async () => {
  // Electron puts this prefix before an error from an invoked handler. The pattern below is
  // anchored at both ends, so the alert may show the bare message and nothing else.
  const broken = "Error invoking remote method 'prefs:get': Error: The settings are gone.";
  bridge.prefs.get = () => Promise.reject(new Error(broken));
  await show(<GeneralSettings />);
  await expect.element(page.getByRole('alert')).toHaveTextContent(/^The settings are gone\.$/);
});

test('a choice is made with the arrow keys', async () => {
  await show(<AppshotSettings />);
  const choice = (name: string) => page.getByRole('radio', { name });
  await choice('Automatic').click();
  await userEvent.keyboard('{ArrowLeft}');
  await expect.element(choice('New session')).toHaveFocus();
  await expect.element(choice('New session')).toBeChecked();
  // From New session the first press returns to Automatic and the second reaches Current session.
  // A single Tab then has to leave the group, which holds only if the radios make up one tab stop.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{Tab}');
  await expect.element(choice('Current session')).toBeChecked();
  await expect.element(toggle('Sound')).toHaveFocus();
});

test('appshots that are off or impossible can’t be set up further', async () => {
  await show(<AppshotSettings />);
  const destination = page.getByRole('radio', { name: 'New session' });
  await expect.element(destination).toBeEnabled();
  await toggle('Appshots').click();
  await expect.element(destination).toBeDisabled();

  await toggle('Appshots').click();
  // Comes as an event while the page is open and the switch is on, so the page must follow the
  // status after its first read and show the switch as off.
  await settled(() => raise(bridge.appshots.onStatus, { state: 'unsupported' }));
  await expect.element(toggle('Appshots')).toBeDisabled();
  await expect.element(toggle('Appshots')).not.toBeChecked();
  await expect.element(destination).toBeDisabled();
});

// The two rows lie on either side of the age at which opening the page asks again: 11 minutes
// leads to one check, 5 minutes to none.
test.each([
  [11, 1],
  [5, 0],
])('opening About %i minutes after the last check makes %i more', async (minutes, checks) => {
  const check = vi.fn(async () => 'current' as const);
  bridge.prefs.checkForUpdates = check;
  bridge.update.state = async () => ({ status: 'current', version: null, checkedAt: Date.now() - minutes * 60_000 });
  bridge.code.call = async () => ({ version: '0.9.1' });
  await show(<AboutSettings />);
  await expect.element(page.getByText(`Version 1.4.0 · Up to date · checked ${minutes} minutes ago`)).toBeVisible();
  await expect.element(page.getByText('Version 0.9.1 · Shared with the terminal')).toBeVisible();
  // Counted after both version lines are visible, so the page has had its answers by then;
  // counting earlier could make the row with no checks pass too soon.
  expect(check).toHaveBeenCalledTimes(checks);
});

test('an update waits for a task that still runs', async () => {
  bridge.update.ready = async () => '1.5.0';
  bridge.update.restart = async () => 'busy';
  bridge.update.state = async () => ({ status: 'ready', version: '1.5.0', checkedAt: 1 });
  await show(<AboutSettings />);
  await button('Restart to update').click();
  const waits = page.getByText('Code is still working; restart when it finishes.');
  await expect.element(waits).toBeVisible();
  // The raised state equals the one the page already has, so the event itself has to clear the
  // notice, not a difference in its values.
  await settled(() => raise(bridge.update.onState, { status: 'ready', version: '1.5.0', checkedAt: 1 }));
  await expect.element(waits).not.toBeInTheDocument();
});

test('the title bar offers the update again a while after it was refused', async () => {
  bridge.update.ready = async () => null;
  bridge.update.restart = async () => 'busy';
  const place = await show(<UpdateButton />);
  expect(place.querySelector('button')).toBeNull();
  await settled(() => raise(bridge.update.onReady, '1.5.0'));
  const room = () => document.documentElement.style.getPropertyValue('--desktop-update-width');
  // Accepts 100px to 199px: the button must reserve a plausible width in the title bar, while the
  // exact figure may vary with the font.
  await expect.poll(room).toMatch(/^1\d\dpx$/);
  // Timers are faked before the click, so that the wait it starts can be run through by hand
  // instead of taking five real seconds.
  vi.useFakeTimers();
  await settled(() => place.querySelector('button')?.click());
  expect(place.querySelector('button')?.textContent).toBe('Code is still working');
  await settled(() => vi.advanceTimersByTime(5000));
  expect(place.querySelector('button')?.textContent).toBe('Restart to update');
});

test('of two backgrounds chosen quickly the second stays, whatever is answered first', async () => {
  // Holds the resolver of each save in the order of the calls, which lets the test answer them in
  // another order.
  const answers: (() => void)[] = [];
  const appearance = (background: string): CodeAppearance => ({ ...defaultCodeAppearance, background });
  bridge.prefs.set = ({ codeAppearance }) =>
    new Promise((resolve) => {
      // Each answer is fixed when its save is called and names that save's own background, so the
      // late first answer carries an outdated value.
      const stored = { ...defaultPreferences(), codeAppearance: appearance(codeAppearance?.background ?? '') };
      answers.push(() => resolve(stored));
    });
  await show(<AppearanceSettings />);
  await button('Seceda above the clouds').click();
  await button('Normandy coast').click();
  // Index 1 is the second choice, answered first. The answer to the first choice comes last and
  // must not replace it.
  await settled(() => answers[1]?.());
  await settled(() => answers[0]?.());
  await expect.element(button('Normandy coast')).toHaveAttribute('aria-pressed', 'true');
  // The appearance in use has to agree with the pressed button; 'night' is the value behind
  // Normandy coast.
  expect(currentCodeAppearance().background).toBe('night');

  bridge.prefs.set = () => Promise.reject(new Error('The disk is full.'));
  await page.getByRole('radio', { name: 'Large' }).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('The disk is full.');
  await expect.element(page.getByRole('radio', { name: 'Normal' })).toBeChecked();
});

test('an import that is called off changes nothing', async () => {
  let callOff = () => {};
  // Resolving with null is how the bridge reports an import that was called off; it is an answer,
  // not an error, so no alert may follow.
  bridge.prefs.importCodeBackground = () => new Promise((resolve) => (callOff = () => resolve(null)));
  await show(<AppearanceSettings />);
  await button('Import file…').click();
  await expect.element(button('Import file…')).toBeDisabled();
  // A focused button loses focus to the body once it is disabled. Waiting for that proves that the
  // later focus was given back and not merely kept.
  await expect.poll(() => document.activeElement).toBe(document.body);
  callOff();
  await expect.element(button('Import file…')).toHaveFocus();
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  expect(currentCodeAppearance()).toEqual(defaultCodeAppearance);
});
