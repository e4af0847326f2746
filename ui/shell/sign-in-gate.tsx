/*
 * Chooses between the sign-in page and the products by a single state, which starts as checking.
 * The first read of the account, later account and profile events, and the end of a sign-in all
 * set it. A press of the button asks login for a code, shows it and waits for the approval. Cancel
 * leaves the state alone and lets that wait fail, and the failure leads back. A sign-in that fails
 * ends signed out, with a reason unless it was cancelled.
 */
import type { AccountStatus } from '@varnok/desktop/shared/desktop-records';
import type { AccountUser } from '@varnok/desktop/shared/service-records';
import { Suspense, useCallback, useEffect, useRef, useState } from 'react';
import { desktop, failure } from './bridge';
import { Icon } from './kit/icon';
import { ProductRouter } from './layout/product-router';
import { useFocusAfter } from './lib/use-focus-after';
import { onWindowEvent } from './lib/window-events';
import { loadProduct } from './products';
import { AuthScreen } from './sign-in/auth-screen';
import { SplashFade } from './sign-in/splash-fade';

/**
 * Each kind carries just what its screen needs, so a code can't outlast the waiting step, nor a
 * message the signed-out one.
 */
type Gate =
  | { kind: 'checking' }
  | { kind: 'signedOut'; message?: string }
  | { kind: 'waiting'; userCode: string }
  | { kind: 'signedIn'; user: AccountUser };

const ENDED = 'Your session ended. Sign in again.';

function userOf({ signedIn, user }: AccountStatus): AccountUser | null {
  // The flag alone isn't enough: without an id the status counts as signed out.
  if (!signedIn || !user?.id) return null;
  // With an empty name the e-mail address stands in, and a missing image becomes null.
  return { id: user.id, email: user.email, name: user.name || user.email, image: user.image ?? null };
}

/** Shows the products to a signed-in user, and the way in to everybody else. */
export function SignInGate() {
  const [gate, setGate] = useState<Gate>({ kind: 'checking' });
  // True from the press until the sign-in has ended, the waiting step included; it keeps the
  // button from starting a second one.
  const [running, setRunning] = useState(false);
  const heading = useRef<HTMLHeadingElement>(null);
  useFocusAfter(running);

  // Must stay the same function over renders, or the effect that depends on it would read the
  // status and subscribe anew after each one.
  const apply = useCallback((status: AccountStatus) => {
    const user = userOf(status);
    if (user) setGate({ kind: 'signedIn', user });
    else setGate({ kind: 'signedOut', message: status.expired ? ENDED : undefined });
  }, []);

  useEffect(() => {
    const { account } = desktop;
    // The product comes with the account, or React would show nothing first.
    Promise.all([account.status(), loadProduct(location.pathname)]).then(
      ([status]) => apply(status),
      () => setGate({ kind: 'signedOut', message: 'Could not read your account on this computer.' }),
    );
    // Without an answer, what the user is doing stays on screen.
    const refresh = () => void account.status().then(apply, () => {});
    const stop = account.onChanged(refresh);
    // A saved name or photo shows in every product.
    const stopProfile = onWindowEvent('varnok-profile', refresh);
    // Without this, events would go on reading the account for a gate that is gone.
    return () => {
      stop();
      stopProfile();
    };
  }, [apply]);

  // The page begins anew at each step, for a screen reader too; not when it first appears.
  const before = useRef(gate.kind);
  useEffect(() => {
    if (before.current === gate.kind) return;
    // The products have no heading of this component, so the ref is null there and focus isn't
    // moved.
    if (before.current !== 'checking') heading.current?.focus();
    before.current = gate.kind;
  }, [gate.kind]);

  const signIn = async () => {
    setRunning(true);
    // Sets the gate twice: to waiting as soon as there is a code, then to whatever the sign-in
    // ended with. Rejected account calls come back as a result and don't throw, so running is set
    // back after them too.
    setGate(await runSignIn((userCode) => setGate({ kind: 'waiting', userCode })));
    setRunning(false);
  };

  // Nothing is drawn until the answer is there, or a signed-in user would see the sign-in page
  // flash by.
  if (gate.kind === 'checking') return null;
  if (gate.kind === 'signedIn') {
    return (
      // The splash stays until everything the first route needs is there.
      <Suspense>
        <ProductRouter user={gate.user} />
        <SplashFade />
      </Suspense>
    );
  }
  if (gate.kind === 'waiting') {
    return (
      <AuthScreen step="waiting">
        <h1 ref={heading} tabIndex={-1}>
          Confirm in your browser
        </h1>
        <p>Check that the browser shows the same code before you approve.</p>
        <input className="field device-code" name="code" aria-label="Device code" value={gate.userCode} readOnly />
        <div className="actions">
          <button type="button" className="button" onClick={() => desktop.account.reopen().catch(() => undefined)}>
            Open browser again <Icon name="arrow-up-right" />
          </button>
          <button
            type="button"
            className="button quiet"
            onClick={() => desktop.account.cancel().catch(() => undefined)}
          >
            Cancel
          </button>
        </div>
      </AuthScreen>
    );
  }
  return (
    <AuthScreen step="signedOut">
      <h1 ref={heading} tabIndex={-1}>
        Sign in to Varnok
      </h1>
      <p>Connect this computer to your Varnok account in your browser.</p>
      <button type="button" className="button primary" disabled={running} onClick={() => void signIn()}>
        Continue in browser <Icon name="arrow-up-right" />
      </button>
      <p role="status">{gate.message}</p>
    </AuthScreen>
  );
}

/** From the press of the button to the account, or back to the first step with a reason. */
async function runSignIn(showCode: (userCode: string) => void): Promise<Gate> {
  // Two separate tries, because the step that fails decides the reason: login failing means no
  // connection, the wait failing means denied, expired or cancelled.
  try {
    showCode((await desktop.account.login()).userCode);
  } catch {
    return { kind: 'signedOut', message: 'Could not reach Varnok. Check your connection and try again.' };
  }
  try {
    const user = userOf(await desktop.account.wait());
    if (user) return { kind: 'signedIn', user };
    return { kind: 'signedOut', message: 'Sign in did not complete. Try again.' };
  } catch (error) {
    // A cancel arrives as a rejection like a denial does, and only its text tells them apart.
    // Without a message the first step shows no reason.
    const cancelled = failure(error).includes('cancelled');
    return { kind: 'signedOut', message: cancelled ? undefined : 'Sign in was denied or expired. Try again.' };
  }
}
