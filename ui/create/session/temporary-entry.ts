import { perWindow } from '@varnok/shell/lib/storage';
import type { Studio } from '../studio';
import { postToSession } from './create-requests';

/** While it is used, a temporary canvas says so once a minute. */
const PING_MS = 60_000;
const lastPings = new WeakMap<Studio, number>();

const temporaryKey = (user: string) => `varnok-create-temporary:${user}`;

/** Each window has one at most, and finds it again while it lives. */
export const temporaryId = ({ userId }: Pick<Studio, 'userId'>) => perWindow.read(temporaryKey(userId)) ?? undefined;
export const forgetTemporary = ({ userId }: Studio) => perWindow.remove(temporaryKey(userId));

export function beginTemporary(studio: Studio, id: string): void {
  perWindow.write(temporaryKey(studio.userId), id);
  lastPings.set(studio, Date.now());
}

/** Opened again it may be about to end: the next sign of life goes out at once. */
export function resumeTemporary(studio: Studio, id: string): void {
  beginTemporary(studio, id);
  lastPings.delete(studio);
  pingActivity(studio);
}

export function pingActivity(studio: Studio): void {
  const { session } = studio.store.getState();
  if (!session?.temporary || session.draft || Date.now() - (lastPings.get(studio) ?? 0) < PING_MS) return;
  lastPings.set(studio, Date.now());
  postToSession(session.id, 'activity').catch(() => lastPings.delete(studio));
}
