import { isRecord } from '@varnok/desktop/shared/values';
import { requestJson } from '../../lib/request-json';

export const FAILED = 'Could not complete this action. Try again.';
export const PHOTO_TOO_LARGE = 'Choose a profile photo up to 5 MiB.';

/** A request about the signed-in account. Text goes as JSON, a file as it is. */
export function accountRequest(action: string, method = 'GET', body?: string | Blob): Promise<unknown> {
  return requestJson(`/api/account/${action}`, {
    method,
    body,
    headers: typeof body === 'string' ? { 'content-type': 'application/json' } : undefined,
    failure: (status) => {
      if (status === 401) return 'Sign in again to manage your account.';
      return status === 413 && action === 'avatar' ? PHOTO_TOO_LARGE : FAILED;
    },
  });
}

/** How far the service has come with a deletion; null when it can't say. */
export async function deletionState(operation: string): Promise<string | null> {
  const answer = await requestJson('/api/account/delete', {
    headers: { 'x-deletion-operation': operation },
    failure: FAILED,
  }).catch(() => null);
  return isRecord(answer) && typeof answer.state === 'string' ? answer.state : null;
}

// The order counts: agents carry the names of those they descend from.
const browsers = [
  ['Edg/', 'Edge'],
  ['Firefox/', 'Firefox'],
  ['Chrome/', 'Chrome'],
  ['Safari/', 'Safari'],
] as const;
const systems = [
  ['Android', 'Android'],
  ['iPhone', 'iOS'],
  ['iPad', 'iOS'],
  ['Windows', 'Windows'],
  ['Mac', 'macOS'],
  ['Linux', 'Linux'],
] as const;

/** A name for a signed-in device. */
export function deviceLabel(userAgent: string): string {
  if (!userAgent) return 'Unknown device';
  if (/varnok|vadizide/i.test(userAgent)) return 'Varnok Code';
  const browser = browsers.find(([sign]) => userAgent.includes(sign))?.[1] ?? 'Browser';
  const system = systems.find(([sign]) => userAgent.includes(sign))?.[1];
  return system ? `${browser} on ${system}` : browser;
}
