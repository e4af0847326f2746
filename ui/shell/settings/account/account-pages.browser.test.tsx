/*
 * Runs the account and usage pages in a browser against a replaced `fetch`. `answers` maps a
 * method and path to a function that makes the response, and tests swap entries midway to let the
 * service change its mind. `asked` records each request in order, so tests can check what was sent
 * as well as what is shown. Both are rebuilt before each test, with a user signed in.
 */
import type { WeeklyUsage } from '@varnok/desktop/shared/service-records';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { settled, show } from '../../testing/show';
import { deletionOperation } from './account-deletion';
import { AccountSettings } from './account-page';
import { UsageSettings } from './usage-page';

/**
 * Made anew for each request, since the body of a response can be read only once. It may also be a
 * promise, to keep a request waiting.
 */
type Answer = (body: unknown) => Response | Promise<Response>;
let asked: { request: string; body: unknown }[];
let answers: Record<string, Answer>;
const json = (body: unknown, status = 200) => Response.json(body, { status });

const user = { id: 'u1', email: 'ines@falk.example', name: 'Ines', image: null };
beforeEach(() => {
  asked = [];
  answers = { 'GET /api/auth/get-session': () => json({ session: { token: 'here' }, user }) };
  vi.spyOn(window, 'fetch').mockImplementation(async (address, init) => {
    // The query is cut off, so "/a?b=1" is looked up as "GET /a".
    const request = `${init?.method ?? 'GET'} ${String(address).split('?')[0]}`;
    // JSON text is parsed so that tests can compare fields; other bodies, such as a file, are kept
    // as they are.
    const body: unknown = typeof init?.body === 'string' ? JSON.parse(init.body) : init?.body;
    asked.push({ request, body });
    // A request without an entry succeeds with an empty object, so a test names only the answers
    // it depends on.
    return answers[request]?.(body) ?? json({});
  });
});
// Fake timers and whatever a page stored for this window would otherwise leak into the next test.
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  sessionStorage.clear();
});

const button = (name: string) => page.getByRole('button', { name });
const status = () => page.getByRole('dialog').getByRole('status').last();
/**
 * Matches part of the method and path, so "account/delete" finds both the GET and the POST.
 */
const sent = (part: string) => asked.filter(({ request }) => request.includes(part));

/**
 * Opens the dialog behind the named button and returns the spy that hears about unsaved input.
 */
async function open(name: string) {
  const dirty = vi.fn();
  await show(<AccountSettings dirty={dirty} />);
  await button(name).click();
  return dirty;
}
/** As the file dialog leaves it; sending megabytes to the browser would take seconds. */
const choosePhoto = async (size: number) => {
  // A script can't construct a file list directly, but a DataTransfer supplies one. Assigning it
  // fires no event, so the change is dispatched by hand.
  const chosen = new DataTransfer();
  chosen.items.add(new File([new Uint8Array(size)], 'me.png', { type: 'image/png' }));
  const field = document.querySelector<HTMLInputElement>('input[type=file]');
  if (field) field.files = chosen.files;
  await settled(() => field?.dispatchEvent(new Event('change', { bubbles: true })));
};

test('a user whose account can’t be reached is not told to sign in', async () => {
  // Kept so that Retry can meet a service that works again.
  const session = answers['GET /api/auth/get-session'];
  answers['GET /api/auth/get-session'] = () => json({ error: 'Could not reach Varnok. Check your connection.' }, 503);
  await show(<AccountSettings dirty={() => {}} />);
  await expect.element(page.getByRole('alert')).toHaveTextContent('Could not reach Varnok. Check your connection.');
  if (session) answers['GET /api/auth/get-session'] = session;
  await button('Retry').click();
  await expect.element(button('Edit profile')).toBeVisible();
});

test('a photo is saved without touching the name; one that is too large is not taken', async () => {
  const dirty = await open('Edit profile');
  // The limit itself is allowed: 5,242,881 bytes are refused here and 5,242,880 are taken below.
  await choosePhoto(5 * 1024 * 1024 + 1);
  await expect.element(status()).toHaveTextContent('Choose a profile photo up to 5 MiB.');
  await expect.element(button('Save changes')).toBeDisabled();

  await choosePhoto(5 * 1024 * 1024);
  await expect.poll(() => dirty).toHaveBeenLastCalledWith(true);
  await button('Save changes').click();
  await expect.element(status()).toHaveTextContent('Profile saved.');
  // The button has nothing left to save and can't keep the keyboard.
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveFocus();
  // The name was not edited, so only the photo may be sent.
  expect(sent('update-user')).toEqual([]);
  expect(sent('avatar').map(({ request }) => request)).toEqual(['POST /api/account/avatar']);
  await expect.poll(() => dirty).toHaveBeenLastCalledWith(false);
  // The key reaches the name field only because it has the focus, and editing clears the old
  // message.
  await userEvent.keyboard('!');
  await expect.element(status()).toHaveTextContent('');
});

test('a photo that is none is refused in the service’s words, and the new name stays saved', async () => {
  answers['POST /api/account/avatar'] = () => json({ error: 'Use a JPEG, PNG or WebP picture.' }, 415);
  await open('Edit profile');
  await choosePhoto(10);
  // The spaces around the name must be gone in the request.
  await page.getByRole('textbox', { name: 'Name' }).fill(' Ines Falk ');
  await button('Save changes').click();
  await expect.element(status()).toHaveTextContent('Use a JPEG, PNG or WebP picture.');
  // The array has to match in length too, so the name was sent exactly once although the photo was
  // refused.
  expect(sent('update-user')).toMatchObject([{ body: { name: 'Ines Falk' } }]);

  // A page of HTML holds no error text to show, so the general message has to appear.
  answers['POST /api/account/avatar'] = () => new Response('<html>', { status: 502 });
  await button('Save changes').click();
  await expect.element(status()).toHaveTextContent('Could not complete this action. Try again.');
});

test('while a request is out the dialog stays open', async () => {
  // Does nothing until the request arrives and puts its own resolver here; the test then decides
  // when the answer comes.
  let answer = () => {};
  answers['POST /api/auth/change-password'] = () =>
    new Promise((resolve) => {
      answer = () => resolve(json({ status: true }));
    });
  await open('Change password');
  await page.getByLabelText('Current password').fill('old secret');
  await page.getByLabelText('New password').fill('new secret');
  await userEvent.keyboard('{Enter}');
  // Two presses, because the browser may let a second Escape close a dialog without a cancel
  // event.
  await userEvent.keyboard('{Escape}{Escape}');
  await expect.element(button('Close')).toBeDisabled();
  await settled(() => answer());
  await expect.element(status()).toHaveTextContent('Password changed. Other devices have been signed out.');
  // With the answer in, Escape works again, and closing returns the focus to the button that
  // opened the dialog.
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await expect.element(button('Change password')).toHaveFocus();
});

test('devices are shown after signing in again, and signed out one by one', async () => {
  const agent = 'Firefox/130 Linux';
  // "here" is the token of the signed-in session, so that device is shown as the current one and
  // "there" is the one to revoke.
  let devices = ['here', 'there'].map((token) => ({ token, userAgent: agent, createdAt: '2027-01-05T09:00:00Z' }));
  answers['GET /api/auth/list-sessions'] = () => json({ code: 'SESSION_NOT_FRESH', message: 'Old' }, 403);
  // Signing in is what makes the list available: it swaps the refusal for the devices.
  answers['POST /api/auth/sign-in/email'] = () => {
    answers['GET /api/auth/list-sessions'] = () => json(devices);
    return json({ user });
  };
  answers['POST /api/auth/revoke-session'] = () => {
    // Keeps "here" only, so the list loaded after revoking has one device.
    devices = devices.slice(0, 1);
    return json({ status: true });
  };
  // The refusal is set aside so that an unreadable answer comes first. The dialog thus goes from a
  // failed load through Retry to signing in, and then to the list.
  const stale = answers['GET /api/auth/list-sessions'];
  answers['GET /api/auth/list-sessions'] = () => new Response('<html>');
  await open('View devices');
  await expect.element(status()).toHaveTextContent('Could not load devices.');
  answers['GET /api/auth/list-sessions'] = stale;
  await button('Retry').click();
  await expect.element(status()).toHaveTextContent('Sign in again to view your connected devices.');
  await page.getByLabelText('Password').fill('secret');
  await button('Sign in again').click();
  await expect.poll(() => page.getByText('Firefox on Linux').elements()).toHaveLength(2);
  await expect.element(page.getByText('Current session')).toBeVisible();
  await button('Revoke access').click();
  await expect.poll(() => page.getByText('Firefox on Linux').elements()).toHaveLength(1);
  expect(sent('revoke-session')).toMatchObject([{ body: { token: 'there' } }]);
});

test('a deletion that failed is the same one when it is tried again', async () => {
  answers['POST /api/account/delete'] = () => json({ error: 'The password is wrong.' }, 403);
  // No deletion is under way, so the error of the POST is what the user has to see.
  answers['GET /api/account/delete'] = () => json({ state: null });
  await open('Delete account');
  const attempt = async () => {
    await page.getByLabelText('Confirm with your current password').fill('secret');
    await userEvent.keyboard('{Enter}');
  };
  await attempt();
  await expect.element(status()).toHaveTextContent('The password is wrong.');
  // The POST still fails, but the service now reports a deletion in progress, and that outweighs
  // the error.
  answers['GET /api/account/delete'] = () => json({ state: 'closing' });
  await attempt();
  await expect.element(status()).toHaveTextContent('Finishing account deletion. You can refresh to check its status.');
  // Reads back the id stored by the first attempt instead of making a new one, so it can be
  // compared with what was sent.
  const operation = deletionOperation(user.id);
  // The status requests have no body and drop out, which leaves the two attempts under one id.
  expect(sent('account/delete').flatMap(({ body }) => (body ? [body] : []))).toEqual([
    { password: 'secret', operation },
    { password: 'secret', operation },
  ]);
  // The stored id belongs to one user; another user gets a new one.
  expect(deletionOperation('u2')).not.toBe(operation);
});

/**
 * A week with some usage left; each case below changes only the fields it is about.
 */
const usage: WeeklyUsage = {
  enabled: true,
  remaining: 62.5,
  resetsAt: '2027-01-05T09:00:00Z',
  unknown: 0,
  exhausted: false,
};

// A limit can be exhausted with 3 percent remaining, when active requests hold the rest, so that
// needs other words than a remainder of 0.
test.each([
  [{ remaining: 62.5 }, '62.5% remaining'],
  [{ remaining: 0, exhausted: true }, 'Weekly limit reached.'],
  [{ remaining: 3, exhausted: true }, 'The remaining usage is reserved by active requests.'],
  [{ unknown: 2 }, 'Shared between Code and Chat. Some usage is still being verified.'],
  [{ enabled: false }, 'There is no weekly limit here.'],
])('usage with %j reads "%s"', async (more, text) => {
  answers['GET /api/quota'] = () => json({ ...usage, ...more });
  await show(<UsageSettings />);
  await expect.element(page.getByText(text)).toBeVisible();
});

test('usage that fails to load comes back by itself', async () => {
  // Only intervals are faked: the polling of the assertions needs real timeouts to go on.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  answers['GET /api/quota'] = () => new Response('<html>');
  await show(<UsageSettings />);
  await expect.element(page.getByText('Could not load usage')).toBeVisible();
  answers['GET /api/quota'] = () => json(usage);
  // Fifteen seconds are enough for the page to ask again without a click.
  await settled(() => vi.advanceTimersByTime(15_000));
  await expect.element(page.getByText('62.5% remaining')).toBeVisible();
});

test('the week is explored with arrow keys', async () => {
  // Each day has one Chat request and as many Code requests as its date, all in the hour from 8,
  // so the total and the morning of a day are equal.
  const day = (date: number, code: number) => ({
    date: `2027-01-0${date}`,
    code,
    chat: 1,
    hours: Array.from({ length: 24 }, (_, hour) => (hour === 8 ? code + 1 : 0)),
  });
  answers['GET /api/quota/activity'] = () =>
    json({ days: [1, 2, 3, 4, 5, 6, 7].map((date) => day(date, date)), todayHour: 8 });
  await show(<UsageSettings />);
  await userEvent.hover(page.getByText('Weekly limit'));
  // Code adds up to 1 + 2 + … + 7 = 28 and Chat to 7, which makes 35.
  await expect.element(page.getByText('35 requests in the last 7 days')).toBeVisible();
  // One cell of the grid can be reached with Tab, and the arrow keys move on from there.
  await settled(() => document.querySelector<HTMLElement>('.activity-grid [tabindex="0"]')?.focus());
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}');
  // The last day is today: 7 Code requests and 1 from Chat.
  await expect.element(button('Today, morning: 8 requests')).toHaveFocus();
  await expect.element(page.getByText('8 today, morning')).toBeVisible();
  await userEvent.keyboard('{ArrowLeft}{ArrowUp}{ArrowUp}');
  // Left goes to the day before and up to its total: 6 + 1 = 7 on 6 January 2027, a Wednesday.
  await expect.element(page.getByText('7 Wed')).toBeVisible();
});
