/*
 * Offers two account forms, one for name and photo and one for a new email address. Edits are
 * drafts in component state, and each form tells useSubmit whether it holds any. Saving hands
 * submit an async action that throws on failure or returns the text for success. The profile form
 * sends the name and then the photo, publishes the result and only then drops its drafts.
 */
import { type FormEvent, useEffect, useState } from 'react';
import { Avatar } from '../../kit/avatar';
import { authClient, throwIfAuthError } from '../../sign-in/auth-client';
import { accountRequest, PHOTO_TOO_LARGE } from './account-requests';
import { SubmitStatus } from './submit-status';
import { type AccountFormProps, useSubmit } from './use-submit';

/**
 * 5,242,880 bytes; a file of exactly this size is still accepted.
 */
const MAX_PHOTO = 5 * 1024 * 1024;

interface User {
  name: string;
  image?: string | null;
}
interface ProfileFormProps extends AccountFormProps {
  section: 'profile' | 'email';
  user: User;
  /** Shows the saved profile everywhere. */
  changed: () => Promise<void>;
}

export function ProfileForm({ section, ...props }: ProfileFormProps) {
  // Two separate components, so a switch of section unmounts the other form and its drafts are
  // lost.
  return section === 'profile' ? <NameAndPhoto {...props} /> : <NewEmail {...props} />;
}

function NameAndPhoto({ user, changed: publish, ...form }: Omit<ProfileFormProps, 'section'>) {
  const [name, setName] = useState(user.name);
  const [photo, setPhoto] = useState<File>();
  // Kept apart from photo, where undefined only means that no new file was chosen.
  const [removed, setRemoved] = useState(false);
  // A chosen file comes first, then a removal hides the saved image, and otherwise the saved image
  // shows.
  const preview = useObjectUrl(photo) ?? (removed ? undefined : user.image);
  const changed = name !== user.name || photo !== undefined || removed;
  const { busy, outcome, setStatus, submit } = useSubmit(form, changed);

  // Sets both together, so a new photo and a removal can't be pending at once. It also clears a
  // message about an earlier choice.
  const choose = (next: File | undefined, remove: boolean) => {
    setPhoto(next);
    setRemoved(remove);
    setStatus('');
  };
  const take = (file: File | undefined) => {
    if (!file) return;
    // A file that is too large only sets the message; an earlier choice stays in place.
    if (file.size > MAX_PHOTO) setStatus(PHOTO_TOO_LARGE, true);
    else choose(file, false);
  };
  const save = async () => {
    // A throw in any step skips those after it, so the drafts remain for another try. Only what
    // differs is sent, and the name goes without its outer spaces.
    if (name !== user.name) throwIfAuthError(await authClient.updateUser({ name: name.trim() }));
    if (photo) await accountRequest('avatar', 'POST', photo);
    else if (removed) await accountRequest('avatar', 'DELETE');
    // Must come before the drafts are dropped: the preview then falls back to user.image, which
    // could still be the old photo.
    await publish();
    // Matches the field to what was sent. If "Ann " stayed in it while "Ann" was saved, the form
    // would still count as changed.
    setName(name.trim());
    choose(undefined, false);
    return 'Profile saved.';
  };
  return (
    <form
      className="account-form"
      onSubmit={(event) => {
        event.preventDefault();
        void submit(save);
      }}
    >
      <div className="account-photo">
        <Avatar large name={name} image={preview} alt="Profile preview" />
        <label className="button">
          Change photo
          <input
            type="file"
            className="unseen"
            aria-label="Choose profile photo"
            accept="image/jpeg,image/png,image/webp"
            disabled={busy}
            onChange={({ target }) => {
              take(target.files?.[0]);
              // The same file can be chosen again.
              target.value = '';
            }}
          />
        </label>
        {(photo || (user.image && !removed)) && (
          <button type="button" className="button quiet" disabled={busy} onClick={() => choose(undefined, true)}>
            Remove photo
          </button>
        )}
        <p className="field-note">JPEG, PNG or WebP. Up to 5 MiB.</p>
      </div>
      <label>
        Name
        <input
          className="field"
          required
          maxLength={100}
          autoComplete="name"
          disabled={busy}
          value={name}
          onChange={(event) => {
            setName(event.target.value);
            setStatus('');
          }}
        />
      </label>
      <div className="actions">
        <SubmitStatus {...outcome} />
        <button
          type="button"
          className="button"
          disabled={busy || !changed}
          onClick={() => {
            // Goes back to the user's present values, not to those the form first opened with.
            setName(user.name);
            choose(undefined, false);
          }}
        >
          Cancel
        </button>
        <button type="submit" className="button primary" disabled={busy || !changed || !name.trim()}>
          {busy ? 'Saving...' : 'Save changes'}
        </button>
      </div>
    </form>
  );
}

function NewEmail(form: AccountFormProps) {
  const [email, setEmail] = useState('');
  const { busy, outcome, submit } = useSubmit(form, email !== '');
  const change = async () => {
    // Only asks for the change; as the text below says, it must be approved and verified, so
    // nothing is published here.
    throwIfAuthError(await authClient.changeEmail({ newEmail: email, callbackURL: '/chat' }));
    // Reached only on success; after an error the typed address stays for correction.
    setEmail('');
    return 'Check your current email to approve the change, then verify your new address. If the address is already in use, the change cannot proceed.';
  };
  return (
    <form
      className="account-form"
      onSubmit={(event: FormEvent) => {
        event.preventDefault();
        void submit(change);
      }}
    >
      <label>
        New email
        <input
          className="field"
          type="email"
          required
          autoComplete="email"
          disabled={busy}
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
      </label>
      {outcome.text && <SubmitStatus {...outcome} />}
      <div className="actions">
        <button type="submit" className="button primary" disabled={busy || !email}>
          Change email
        </button>
      </div>
    </form>
  );
}

/** An address for a chosen file, as long as it is chosen. */
function useObjectUrl(file: File | undefined) {
  const [url, setUrl] = useState<string>();
  // Each URL is made in an effect so that its cleanup can release it, both when another file is
  // chosen and when the form unmounts. Without the revoke, the browser would hold on to each file
  // until the page is left.
  useEffect(() => {
    if (!file) return;
    const made = URL.createObjectURL(file);
    setUrl(made);
    return () => {
      URL.revokeObjectURL(made);
      setUrl(undefined);
    };
  }, [file]);
  return url;
}
