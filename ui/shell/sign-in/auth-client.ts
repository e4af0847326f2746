import { deviceAuthorizationClient, emailOTPClient } from 'better-auth/client/plugins';
import { createAuthClient } from 'better-auth/react';
import { desktop } from '../bridge';
import { clearChatSessionKeys } from '../lib/chat-session';

/** The library wants a whole address; the shell answers on the page's own origin. */
const PLACEHOLDER = 'https://account.invalid';

const client = createAuthClient({
  baseURL: PLACEHOLDER,
  plugins: [deviceAuthorizationClient(), emailOTPClient()],
  fetchOptions: {
    customFetchImpl: (input, init) => {
      const address = new URL(input instanceof Request ? input.url : input, PLACEHOLDER);
      return address.origin === PLACEHOLDER ? fetch(address.pathname + address.search, init) : fetch(input, init);
    },
  },
});

/** The account's session belongs to the shell, so it ends there. */
async function logout() {
  try {
    await desktop.account.logout();
    return { data: { success: true }, error: null };
  } catch {
    return { data: null, error: { message: 'Could not sign out. Try again.', status: 0, statusText: '' } };
  }
}

/** Session, profile, password and devices of the signed-in account. */
export const authClient = new Proxy(client, {
  get: (target, name, receiver) => (name === 'signOut' ? logout : Reflect.get(target, name, receiver)),
});

/** Every operation of the client answers its failure instead of throwing it. */
export function throwIfAuthError(result: { error?: { message?: string } | null }) {
  if (result.error) throw new Error(result.error.message || 'Could not complete this action. Try again.');
}

/** Signs out and begins anew at the sign-in page. */
export async function signOut() {
  throwIfAuthError(await authClient.signOut());
  clearChatSessionKeys();
  location.assign('/');
}
