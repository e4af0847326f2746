import { type Answer, Refusal, type Routes } from '../http/answer';
import { readForm } from '../http/request-body';
import type { Stored } from '../store';
import { type AccountRecords, addAccount, type DeviceCode, readEmail } from './account-records';
import { isAlive } from './device-sign-in';
import { html, page } from './page';
import { hashPassword, type PasswordCheck, SHORTEST_PASSWORD, TOO_SHORT, WRONG_PASSWORD } from './passwords';

export interface SignInPageOptions {
  records: Stored<AccountRecords>;
  passwords: PasswordCheck;
  now: () => number;
}

interface FormState {
  code: string;
  email?: string;
  /** The user was told that this address has no account yet; giving it again makes one. */
  newEmail?: string;
  problem?: string;
  status?: number;
}

/** The page that opens in the browser, shows the device's code and lets the user approve it. */
export function signInPageRoutes({ records, passwords, now }: SignInPageOptions): Routes {
  const find = (userCode: string | null) =>
    records.value.deviceCodes.find((code) => code.userCode === userCode && isAlive(code, now()));

  /** Settles a code once. Whoever comes second sees what became of it. */
  async function settle(userCode: string, step: (code: DeviceCode, draft: AccountRecords) => void): Promise<boolean> {
    return records.change((draft) => {
      const code = draft.deviceCodes.find((entry) => entry.userCode === userCode);
      if (!code || !isPending(code)) return false;
      step(code, draft);
      return true;
    });
  }

  async function approve(state: FormState, email: string, password: string): Promise<Answer> {
    const account = records.value.accounts.find((entry) => entry.email === email);
    const isFirst = records.value.accounts.length === 0;
    if (!account && !isFirst && state.newEmail !== email) {
      // A mistyped address must not lead into an empty account.
      return form({ ...state, newEmail: email });
    }
    if (!account && password.length < SHORTEST_PASSWORD) {
      return form({ ...state, problem: TOO_SHORT, status: 400 }, isFirst);
    }
    if (account && !(await passwords.isRight(account, password))) {
      return form({ ...state, newEmail: '', problem: WRONG_PASSWORD, status: 400 });
    }
    const passwordHash = account ? '' : await hashPassword(password);
    const settled = await settle(state.code, (code, draft) => {
      const known = draft.accounts.find((entry) => entry.email === email);
      // Both may have changed while the password was looked at.
      if (known?.id !== account?.id) throw new Refusal(409, 'This account has just changed. Try again.');
      code.account = (known ?? addAccount(draft, email, passwordHash)).id;
    });
    return settled ? approved() : outcome(find(state.code));
  }

  return {
    'GET /device': ({ url }) => {
      const code = find(url.searchParams.get('user_code'));
      if (!code || !isPending(code)) return outcome(code);
      return form({ code: code.userCode }, records.value.accounts.length === 0);
    },

    'POST /device': async ({ request }) => {
      const values = await readForm(request);
      const code = find(values.get('user_code'));
      if (!code || !isPending(code)) return outcome(code);
      if (values.get('decision') === 'deny') {
        await settle(code.userCode, (entry) => {
          entry.denied = true;
        });
        return outcome(find(code.userCode));
      }
      const typed = values.get('email') ?? '';
      const state = { code: code.userCode, email: typed, newEmail: values.get('new_email') ?? '' };
      const isFirst = records.value.accounts.length === 0;
      const email = readEmail(typed);
      if (!email) return form({ ...state, problem: 'Enter an email address.', status: 400 }, isFirst);
      try {
        return await approve(state, email, values.get('password') ?? '');
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        return form({ ...state, problem: error.message, status: error.status }, isFirst);
      }
    },
  };
}

const isPending = (code: DeviceCode) => code.account === null && !code.denied;

const approved = () => page('You’re signed in', html`<p>Go back to Varnok. You can close this page.</p>`);

function outcome(code: DeviceCode | undefined): Answer {
  if (!code) {
    const text = html`<p>Choose “Continue in browser” in Varnok to get a new one.</p>`;
    return page('This code has expired', text, 404);
  }
  if (code.denied) return page('Sign-in denied', html`<p>Varnok stays signed out. You can close this page.</p>`);
  return page('Already approved', html`<p>This code was used before. You can close this page.</p>`);
}

function form({ code, email, newEmail, problem, status }: FormState, isFirst = false): Answer {
  const creates = isFirst || Boolean(newEmail);
  const intro = isFirst
    ? 'Check that Varnok shows the same code, then choose an email address and a password. Your account stays on this computer.'
    : newEmail
      ? `No account uses ${newEmail} yet. Correct the address, or enter the password again to make a new account.`
      : 'Check that Varnok shows the same code before you approve.';
  const invalid = problem ? html` aria-invalid="true" aria-describedby="problem"` : undefined;
  const focus = html` autofocus`;
  return page(
    isFirst ? 'Create your account' : newEmail ? 'Create a new account?' : 'Sign in to Varnok',
    html`<p>${intro}</p>
      <form method="post" action="/device">
        <input class="field code-field" name="user_code" aria-label="Device code" value="${code}" readonly>
        <input type="hidden" name="new_email" value="${newEmail}">
        <label>Email
          <input class="field" type="email" name="email" value="${email}" autocomplete="username" maxlength="254" required${email ? undefined : focus}>
        </label>
        <label>Password
          <input class="field" type="password" name="password" autocomplete="${creates ? 'new-password' : 'current-password'}" required${creates ? html` minlength="${String(SHORTEST_PASSWORD)}" placeholder="At least ${String(SHORTEST_PASSWORD)} characters"` : undefined}${email ? focus : undefined}${invalid}>
        </label>
        ${problem ? html`<p class="problem" id="problem" role="alert">${problem}</p>` : undefined}
        <div class="decision">
          <button class="button primary" name="decision" value="approve">Approve</button>
          <button class="button" name="decision" value="deny" formnovalidate>Deny</button>
        </div>
      </form>`,
    status,
  );
}
