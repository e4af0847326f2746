/*
 * Lists the account settings and opens a modal dialog for the one chosen. `action` alone decides
 * which dialog is there: a button sets it and closing clears it, which unmounts the dialog and its
 * form. The forms report unsaved input through `dirty` to the parent and a running request through
 * `busy` to the dialog, which then refuses to close.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Avatar } from '../../kit/avatar';
import { Icon } from '../../kit/icon';
import { sendWindowEvent } from '../../lib/window-events';
import { authClient } from '../../sign-in/auth-client';
import { SettingsGroup, SettingsRow } from '../rows';
import { ProfileForm } from './profile-form';
import { SecuritySettings } from './security';
import { SessionWait } from './session-wait';
import './account.css';

/**
 * The keys are also the actions: `AccountAction` is derived from them, so a new entry here needs a
 * form in the dialog.
 */
const labels = {
  profile: 'Edit profile',
  email: 'Change email',
  password: 'Change password',
  devices: 'View devices',
  delete: 'Delete account',
} as const;

type AccountAction = keyof typeof labels;
interface AccountProps {
  dirty: (dirty: boolean) => void;
}

export function AccountSettings({ dirty }: AccountProps) {
  const { data } = authClient.useSession();
  const [action, setAction] = useState<AccountAction>();
  // Covers a session still loading, one that failed to load and a user who is signed out.
  if (!data?.user) return <SessionWait signedOut="Sign in again to change your account." />;
  const { name, email, image } = data.user;
  const button = (opens: AccountAction) => (
    <button type="button" className={opens === 'delete' ? 'button danger' : 'button'} onClick={() => setAction(opens)}>
      {labels[opens]}
    </button>
  );
  return (
    <>
      <SettingsGroup title="Profile">
        <div className="setting account-profile">
          <Avatar large name={name || email} image={image} />
          <div>
            <strong className="cut">{name}</strong>
            <div className="setting-text cut">{email}</div>
          </div>
          {button('profile')}
        </div>
      </SettingsGroup>
      <SettingsGroup title="Sign-in and security">
        <SettingsRow title="Email address" text={email}>
          {button('email')}
        </SettingsRow>
        <SettingsRow title="Password">{button('password')}</SettingsRow>
        <SettingsRow title="Connected devices" text="Review and sign out of active sessions.">
          {button('devices')}
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="Delete account">
        <SettingsRow
          title="Permanently delete your account"
          text="Your profile, chats and files are deleted and can’t be restored."
        >
          {button('delete')}
        </SettingsRow>
      </SettingsGroup>
      {action && <ActionDialog key={action} action={action} dirty={dirty} close={() => setAction(undefined)} />}
    </>
  );
}

interface ActionDialogProps extends AccountProps {
  action: AccountAction;
  close: () => void;
}

/**
 * Opens as it mounts and closes as it unmounts, so the parent shows it just by rendering it. The
 * user and the session are read here again, so the forms get the current ones after a refetch.
 */
function ActionDialog({ action, dirty, close }: ActionDialogProps) {
  const { data, refetch } = authClient.useSession();
  const dialog = useRef<HTMLDialogElement>(null);
  const [busy, setBusy] = useState(false);
  // A layout effect opens the dialog before the browser paints. `dirty` has to be the same
  // function between renders: a new one runs the cleanup, which closes the dialog.
  useLayoutEffect(() => {
    const element = dialog.current;
    element?.showModal();
    // Not the button that closes it.
    (element?.querySelector<HTMLElement>('input:not([type="file"])') ?? element)?.focus();
    return () => {
      // Closing gives the focus back to the button that opened it.
      element?.close();
      // The form goes with the dialog, so unsaved input in it no longer counts.
      dirty(false);
    };
  }, [dirty]);
  useEffect(() => {
    // Escape is only held back while a request is out; at other times it closes the dialog as
    // usual.
    if (!busy) return;
    // A second Escape closes a dialog without asking it. The focus may be anywhere: its field is disabled.
    const stay = (event: KeyboardEvent) => event.key === 'Escape' && event.preventDefault();
    // Capturing on the window comes before any handler inside the page, wherever the focus is.
    window.addEventListener('keydown', stay, true);
    return () => window.removeEventListener('keydown', stay, true);
  }, [busy]);
  // This return has to follow the hooks, which must run in the same order on each render.
  if (!data) return null;

  const { user, session } = data;
  // The label on the button for devices names an action, so the dialog has a title of its own
  // there.
  const title = action === 'devices' ? 'Connected devices' : labels[action];
  const form = { dirty, busy: setBusy };
  return (
    <dialog
      ref={dialog}
      className="dialog account-dialog"
      tabIndex={-1}
      aria-label={title}
      onCancel={(event) => busy && event.preventDefault()}
      onClose={close}
    >
      <header>
        <h2>{title}</h2>
        <button
          type="button"
          className="icon-button"
          aria-label="Close"
          data-tooltip="Close"
          disabled={busy}
          onClick={close}
        >
          <Icon name="x" />
        </button>
      </header>
      {action === 'profile' || action === 'email' ? (
        <ProfileForm
          {...form}
          section={action}
          user={user}
          changed={async () => {
            // The session is renewed before the event goes out, so whoever listens finds the new
            // name or picture in it.
            await refetch();
            sendWindowEvent('varnok-profile');
          }}
        />
      ) : (
        <SecuritySettings {...form} section={action} user={user.id} email={user.email} session={session.token} />
      )}
    </dialog>
  );
}
