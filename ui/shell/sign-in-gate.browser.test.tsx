/*
 * Runs the gate in a browser against a stubbed bridge, whose account calls each test steers: who
 * is signed in at the start, what login answers and how the wait ends. The product router is
 * replaced by a heading, so being signed in shows as a welcome. Unless a test changes it, the user
 * starts signed out, login gives a code, and the wait stays open until the test or a cancel
 * settles it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { SignInGate } from './sign-in-gate';
import { settled, show } from './testing/show';
import { bridge, raise } from './testing/stub-bridge';

// By its whole name: a relative one is not found where the path of this folder has a blank.
vi.mock('@varnok/shell/layout/product-router', () => ({
  ProductRouter: ({ user }: { user: { name: string } }) => <h1>Welcome {user.name}</h1>,
}));

/**
 * The name is empty on purpose: the welcome then shows the e-mail address, which proves the
 * fallback in the gate.
 */
const user = { id: 'u1', email: 'ines@falk.example', name: '', image: null };
const signedIn = { signedIn: true, user };
const heading = (name: string) => page.getByRole('heading', { name });
const proceed = () => page.getByRole('button', { name: 'Continue in browser' });
const message = (text: string) => expect.element(page.getByRole('status')).toHaveTextContent(text);

/**
 * The two ends of the newest wait. They are set when the gate calls wait, so a test may use them
 * only once the code is on screen.
 */
let answer: { resolve: (status: typeof signedIn | { signedIn: false }) => void; reject: (error: Error) => void };
beforeEach(() => {
  // Set again before each test, because tests put their own functions in these places.
  bridge.account.status = async () => ({ signedIn: false });
  bridge.account.login = async () => ({ userCode: 'WQRT-KXPL' });
  bridge.account.wait = () =>
    new Promise((resolve, reject) => {
      answer = { resolve, reject };
    });
  // Cancelling settles the wait, not the screen; the gate knows it by the word "cancelled" in the
  // message.
  bridge.account.cancel = async () => answer.reject(new Error('Sign in was cancelled.'));
});

test('the user compares the code, approves in the browser and is in', async () => {
  await show(<SignInGate />);
  await proceed().click();
  await expect.element(heading('Confirm in your browser')).toHaveFocus();
  await expect.element(page.getByLabelText('Device code')).toHaveValue('WQRT-KXPL');
  answer.resolve(signedIn);
  await expect.element(heading('Welcome ines@falk.example')).toBeVisible();
});

test('cancelling goes back without a word', async () => {
  await show(<SignInGate />);
  await proceed().click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect.element(heading('Sign in to Varnok')).toHaveFocus();
  // A denied code would leave its reason here.
  await expect.element(page.getByRole('status')).toBeEmptyDOMElement();
  await expect.element(proceed()).toBeEnabled();
});

test.each([
  [
    'login fails',
    () => {
      // Long enough for the button to lose the keyboard.
      bridge.account.login = () => new Promise((_, reject) => setTimeout(reject, 100, new Error('offline')));
    },
    'Could not reach Varnok. Check your connection and try again.',
  ],
  [
    'the code is denied',
    () => {
      bridge.account.wait = () => Promise.reject(new Error('access_denied'));
    },
    'Sign in was denied or expired. Try again.',
  ],
  [
    'no account comes back',
    () => {
      bridge.account.wait = async () => ({ signedIn: false });
    },
    'Sign in did not complete. Try again.',
  ],
])('when %s, the first step says so', async (_, prepare, text) => {
  // Before the gate is shown, as it reads the status on mounting.
  prepare();
  await show(<SignInGate />);
  await proceed().click();
  await message(text);
  // After a failure the keyboard must be on something, be it the button or the heading of the
  // step, and not fall back to the body.
  await expect.poll(() => document.activeElement).not.toBe(document.body);
});

test('a session that ends while the user works leads back to the sign-in page', async () => {
  bridge.account.status = async () => signedIn;
  await show(<SignInGate />);
  await expect.element(heading('Welcome ines@falk.example')).toBeVisible();
  // A failed read says nothing about the account, so the product has to stay; only an answer of
  // signed out leads away.
  bridge.account.status = () => Promise.reject(new Error('core ended'));
  await settled(() => raise(bridge.account.onChanged));
  await expect.element(heading('Welcome ines@falk.example')).toBeVisible();
  // The expired flag brings the message; a plain sign-out has none.
  bridge.account.status = async () => ({ signedIn: false, expired: true });
  await settled(() => raise(bridge.account.onChanged));
  await message('Your session ended. Sign in again.');
});

test('a status that can not be read is told', async () => {
  // Here the first read fails, when there is nothing on screen to keep, so the sign-in page comes
  // with a reason.
  bridge.account.status = () => Promise.reject(new Error('core ended'));
  await show(<SignInGate />);
  await message('Could not read your account on this computer.');
});
