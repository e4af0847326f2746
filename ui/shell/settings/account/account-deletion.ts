import { isRecord } from '@varnok/desktop/shared/values';
import { dictationAudioStore } from '../../dictation/audio-store';
import { dictationEntryKey } from '../../dictation/recording';
import { clearChatSessionKeys } from '../../lib/chat-session';
import { perWindow } from '../../lib/storage';
import { authClient } from '../../sign-in/auth-client';

const KEY = 'varnok-account-deletion';

/** Names the deletion of this user to the service; every further attempt in this window is the same one. */
export function deletionOperation(user: string): string {
  const stored = perWindow.readJson(KEY);
  if (isRecord(stored) && stored.user === user && typeof stored.operation === 'string') return stored.operation;
  const operation = crypto.randomUUID();
  perWindow.writeJson(KEY, { user, operation });
  return operation;
}

let finishing = false;

/** The account is gone: nothing of it stays in this window. */
export async function finishAccountDeletion(user: string) {
  if (finishing) return;
  finishing = true;
  clearChatSessionKeys();
  perWindow.remove(dictationEntryKey(user));
  perWindow.remove(KEY);
  await dictationAudioStore.removeUser(user).catch(() => {});
  await authClient.signOut();
  location.assign('/chat?account=deleted');
}
