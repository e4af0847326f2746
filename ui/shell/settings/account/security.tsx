/*
 * Runs the account's password, device and deletion panels. Each panel builds async actions that
 * throw on failure or return a status text, passes them to submit from useSubmit, and counts a
 * typed password as unsaved input. The device panel also loads its list on mount, and uses the
 * same load to end a new sign-in or the removal of another device. Deletion asks the service for
 * its state when the request fails, since the work may have been done all the same.
 */
import type { DeviceSession } from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import { type ComponentProps, type ReactNode, useCallback, useEffect, useState } from 'react';
import { DelayedStatus } from '../../kit/loading';
import { authClient, signOut, throwIfAuthError } from '../../sign-in/auth-client';
import { deletionOperation, finishAccountDeletion } from './account-deletion';
import { accountRequest, deletionState, deviceLabel } from './account-requests';
import { SubmitStatus } from './submit-status';
import { type AccountFormProps, useSubmit } from './use-submit';

interface SecurityProps extends AccountFormProps {
  section: 'password' | 'devices' | 'delete';
  /** The user's id. */
  user: string;
  /**
   * Used by the device panel to sign in again, where only the password is asked for.
   */
  email: string;
  /** Names this device in the list of devices. */
  session?: string;
}

export function SecuritySettings({ section, ...props }: SecurityProps) {
  if (section === 'password') return <PasswordForm {...props} />;
  return section === 'devices' ? <Devices {...props} /> : <DeletionForm {...props} />;
}

type SectionProps = Omit<SecurityProps, 'section'>;

function PasswordForm(props: SectionProps) {
  const [current, setCurrent] = useState('');
  const [next, setNext] = useState('');
  const { busy, outcome, submit } = useSubmit(props, current !== '' || next !== '');
  const change = async () => {
    const passwords = { currentPassword: current, newPassword: next };
    // The flag is what the note under the fields and the closing text rely on.
    throwIfAuthError(await authClient.changePassword({ ...passwords, revokeOtherSessions: true }));
    // Not reached when the change fails, so both entries stay for another try.
    setCurrent('');
    setNext('');
    return 'Password changed. Other devices have been signed out.';
  };
  return (
    <SecurityForm submit={() => void submit(change)}>
      <PasswordField label="Current password" value={current} change={setCurrent} disabled={busy} />
      <PasswordField
        label="New password"
        value={next}
        change={setNext}
        disabled={busy}
        minLength={8}
        placeholder="At least 8 characters"
        autoComplete="new-password"
      />
      <p className="field-note">Changing your password signs out your other devices, including Code.</p>
      <div className="actions">
        <SubmitStatus {...outcome} />
        <button type="submit" className="button primary" disabled={busy}>
          Change password
        </button>
      </div>
    </SecurityForm>
  );
}

function DeletionForm(props: SectionProps) {
  const { user, dirty } = props;
  const [password, setPassword] = useState('');
  const { busy, outcome, submit } = useSubmit(props, password !== '');
  const remove = async () => {
    // Goes out with the request, so that deletionState can later ask about this same attempt.
    const operation = deletionOperation(user);
    try {
      await accountRequest('delete', 'POST', JSON.stringify({ password, operation }));
    } catch (reason) {
      // The answer may be all that was lost.
      const state = await deletionState(operation);
      // The deletion is under way but not done, so the steps that finish it here must not run yet.
      if (state === 'closing') return 'Finishing account deletion. You can refresh to check its status.';
      // With 'deleted' the lost answer doesn't matter and the code goes on as after a success. For
      // null or another state the first error is thrown, as it tells why the request failed.
      if (state !== 'deleted') throw reason;
    }
    // Called directly, because the emptied password counts only at the next render and
    // finishAccountDeletion is called before that.
    dirty(false);
    setPassword('');
    await finishAccountDeletion(user);
    return '';
  };
  return (
    <SecurityForm name="Confirm account deletion" submit={() => void submit(remove)}>
      <p className="field-note">Code history stored on your computer stays there.</p>
      <PasswordField label="Confirm with your current password" value={password} change={setPassword} disabled={busy} />
      <div className="actions">
        <SubmitStatus {...outcome} />
        <button type="submit" className="button danger" disabled={busy}>
          {busy ? 'Deleting...' : 'Permanently delete account'}
        </button>
      </div>
    </SecurityForm>
  );
}

function Devices(props: SectionProps) {
  const { email, session } = props;
  // Undefined until the first load ends, which tells loading from an empty list.
  const [devices, setDevices] = useState<readonly DeviceSession[]>();
  // Set when the service wants a newer sign-in; it decides whether the password form or Retry goes
  // with the message.
  const [stale, setStale] = useState(false);
  const [password, setPassword] = useState('');
  const { busy, outcome, setStatus, submit } = useSubmit(props, password !== '');

  /** Answers what keeps the list away. */
  const load = useCallback(async (): Promise<string> => {
    const { data, error } = await authClient.listSessions();
    // Undefined stands for failure, by error or by an answer that is no list. Missing data without
    // an error counts as an empty list.
    const answer = error ? undefined : readDevices(data ?? []);
    // A failed load keeps the devices already shown; with none shown, the empty list ends the
    // loading line.
    setDevices((shown) => answer ?? shown ?? []);
    if (error?.code === 'SESSION_NOT_FRESH') {
      setStale(true);
      return 'Sign in again to view your connected devices.';
    }
    // An answer that is no list brings no error, so it gets the general text; so does an error
    // with an empty message.
    if (!answer) return error?.message || 'Could not load devices.';
    setStale(false);
    return '';
  }, []);
  useEffect(() => {
    let mounted = true;
    // This first load doesn't go through submit, so its text is set by hand, unless the panel has
    // been closed meanwhile. The callback's empty dependency list keeps load the same, so it
    // doesn't start the effect again at each render.
    void load().then((text) => mounted && setStatus(text));
    return () => {
      mounted = false;
    };
  }, [load, setStatus]);

  const signIn = async () => {
    throwIfAuthError(await authClient.signIn.email({ email, password }));
    setPassword('');
    // The text from load becomes the result: empty once the list arrives, or the reason it still
    // can't be shown.
    return load();
  };
  const revoke = async (token: string) => {
    throwIfAuthError(await authClient.revokeSession({ token }));
    // Another device only needs a new list. This one has just given up its own session, so it
    // signs out instead. With no session given, no token matches and each counts as another
    // device.
    if (token !== session) return load();
    await signOut();
    return '';
  };
  // An empty outcome shows only the list. With a text, stale chooses the password form, and
  // otherwise Retry submits load itself. Devices from an earlier load stay visible below either
  // one.
  return (
    <div className="account-form">
      {!devices && !outcome.text && <DelayedStatus>Loading devices…</DelayedStatus>}
      {outcome.text && <SubmitStatus {...outcome} />}
      {outcome.text && stale && (
        <SecurityForm submit={() => void submit(signIn)}>
          <PasswordField label="Password" value={password} change={setPassword} disabled={busy} />
          <div className="actions">
            <button type="submit" className="button primary" disabled={busy}>
              Sign in again
            </button>
          </div>
        </SecurityForm>
      )}
      {outcome.text && !stale && (
        <div className="actions">
          <button type="button" className="button" disabled={busy} onClick={() => void submit(load)}>
            Retry
          </button>
        </div>
      )}
      {devices && devices.length > 0 && (
        <ul>
          {devices.map(({ token, userAgent, createdAt }) => (
            <li key={token} className="setting">
              <div>
                <strong>{deviceLabel(userAgent)}</strong>
                <div className="setting-text">
                  {token === session && 'Current session · '}
                  Signed in {signInTime(createdAt)}
                </div>
              </div>
              <button
                type="button"
                className="button low"
                disabled={busy}
                onClick={() => void submit(() => revoke(token))}
              >
                {token === session ? 'Sign out' : 'Revoke access'}
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

function SecurityForm({ name, submit, children }: { name?: string; submit: () => void; children: ReactNode }) {
  return (
    <form
      className="account-form"
      aria-label={name}
      onSubmit={(event) => {
        // Keeps the browser from loading a page. It has already checked required and minLength by
        // now, so an empty password never gets to submit.
        event.preventDefault();
        submit();
      }}
    >
      {children}
    </form>
  );
}

/**
 * Uses the reader's own locale and time zone. A time that can't be parsed shows as "Invalid Date"
 * and doesn't throw.
 */
const signInTime = (time: string) =>
  new Date(time).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });

/** Nothing when the answer is no list, such as an error page. */
function readDevices(answer: unknown): DeviceSession[] | undefined {
  if (!Array.isArray(answer)) return undefined;
  return answer.filter(isRecord).flatMap(({ token, userAgent, createdAt }) => {
    // An entry without a token is dropped: the token is both the row's key and what revoke sends.
    if (typeof token !== 'string') return [];
    // A missing userAgent becomes an empty string, which deviceLabel turns into 'Unknown device'.
    return [{ token, userAgent: typeof userAgent === 'string' ? userAgent : '', createdAt: String(createdAt) }];
  });
}

interface PasswordFieldProps
  extends Pick<ComponentProps<'input'>, 'disabled' | 'minLength' | 'placeholder' | 'autoComplete'> {
  label: string;
  value: string;
  /**
   * Gets the bare text, so a state setter can be passed as it is; the value itself is held by the
   * parent.
   */
  change: (value: string) => void;
}

/**
 * Most uses ask for the present password, hence the default; the new password field passes
 * 'new-password', so that password managers don't fill in the old one.
 */
function PasswordField({ label, change, autoComplete = 'current-password', ...props }: PasswordFieldProps) {
  return (
    <label>
      {label}
      <input
        className="field"
        type="password"
        required
        autoComplete={autoComplete}
        onChange={(event) => change(event.target.value)}
        {...props}
      />
    </label>
  );
}
