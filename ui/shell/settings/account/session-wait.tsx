import { isRecord } from '@varnok/desktop/shared/values';
import { authClient } from '../../sign-in/auth-client';
import { SettingsAlert, SettingsLoading } from '../rows';
import { FAILED } from './account-requests';

/** In place of an account page as long as nobody is known to be signed in. */
export function SessionWait({ signedOut }: { signedOut: string }) {
  const { isPending, error, refetch } = authClient.useSession();
  if (isPending) return <SettingsLoading>Loading account…</SettingsLoading>;
  // Without an answer the user may well be signed in.
  if (!error || error.status === 401) return <SettingsAlert>{signedOut}</SettingsAlert>;
  const retry = (
    <button type="button" className="button low" onClick={() => void refetch()}>
      Retry
    </button>
  );
  return <SettingsAlert action={retry}>{sentenceOf(error)}</SettingsAlert>;
}

/** Answers of the service have a message, those of the desktop an error. */
function sentenceOf(error: unknown): string {
  const given = isRecord(error) ? error : {};
  const inner = isRecord(given.error) ? given.error : given;
  const text = [inner.message, inner.error].find((value) => typeof value === 'string' && value !== '');
  return typeof text === 'string' ? text : FAILED;
}
