/*
 * Talks to the service over HTTP and turns each reply into a small typed answer. Every request
 * goes through `ask`, which fails with one message for a lost connection, a redirect, a timeout or
 * a body that is not JSON. The methods above it return a refusal but throw when a reply means
 * nothing. The sign-in loop in account.ts depends on that split: it asks again after a throw and
 * gives up on a refusal.
 */
import { isRecord } from '@varnok/desktop/shared/values';
import { readUser, type User } from './session-file';

const LIMIT_MS = 8000;
const UNREACHABLE = 'Could not reach Varnok. Check your connection.';

export interface DeviceCode {
  deviceCode: string;
  userCode: string;
  url: string;
  lifeMs: number;
  intervalMs: number;
}
/**
 * `refused` is a whole sentence here, because it becomes the message of the error that ends the
 * sign-in.
 */
export type TokenAnswer = { token: string } | { wait: 'pending' | 'longer' } | { refused: string };
export type UserAnswer = { user: User } | { refused: 'ended' | 'deleted' };

/** The account requests of the hosted service. Each fails when there is no answer that means anything. */
export interface AccountService {
  requestCode: () => Promise<DeviceCode>;
  requestToken: (deviceCode: string) => Promise<TokenAnswer>;
  readUser: (token: string) => Promise<UserAnswer>;
  endSession: (token: string) => Promise<void>;
}

export function createAccountService(origin: string): AccountService {
  async function ask(path: string, { token, body }: { token?: string; body?: object } = {}) {
    const headers: Record<string, string> = { 'user-agent': 'varnok' };
    if (token) headers.authorization = `Bearer ${token}`;
    if (body) headers['content-type'] = 'application/json';
    let status: number;
    let answer: unknown;
    try {
      // The time limit covers reading the body too. A redirect fails the request, so the bearer
      // token is sent to this origin alone.
      const response = await fetch(`${origin}/api/auth/${path}`, {
        method: body ? 'POST' : 'GET',
        headers,
        body: body && JSON.stringify(body),
        redirect: 'error',
        signal: AbortSignal.timeout(LIMIT_MS),
      });
      status = response.status;
      answer = await response.json();
    } catch {
      throw new Error(UNREACHABLE);
    }
    // The status is handed on, not judged: a 401 or a pending sign-in is an ordinary answer to the
    // callers.
    return { status, answer: isRecord(answer) ? answer : {} };
  }

  return {
    async requestCode() {
      const { answer } = await ask('device/code', { body: { client_id: 'varnok-desktop' } });
      // Without an `interval` the wait is 5 seconds, so `intervalMs` becomes 5000.
      const { device_code, user_code, verification_uri_complete, expires_in, interval = 5 } = answer;
      if (
        typeof device_code !== 'string' ||
        typeof user_code !== 'string' ||
        typeof verification_uri_complete !== 'string'
      ) {
        throw new Error(UNREACHABLE);
      }
      return {
        deviceCode: device_code,
        userCode: user_code,
        url: verification_uri_complete,
        lifeMs: Number(expires_in) * 1000,
        intervalMs: Number(interval) * 1000,
      };
    },

    async requestToken(deviceCode) {
      const { status, answer } = await ask('device/token', {
        body: {
          grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
          device_code: deviceCode,
          client_id: 'varnok-desktop',
        },
      });
      if (typeof answer.access_token === 'string') return { token: answer.access_token };
      if (answer.error === 'authorization_pending') return { wait: 'pending' };
      if (answer.error === 'slow_down') return { wait: 'longer' };
      // Checked after the known errors and before the refusal: a 5xx throws, so the polling goes
      // on, while a 400 with another error ends the sign-in.
      if (status >= 500) throw new Error(UNREACHABLE);
      return { refused: answer.error === 'access_denied' ? 'Sign in was denied.' : 'The sign-in code has expired.' };
    },

    async readUser(token) {
      const { status, answer } = await ask('get-session', { token });
      if (status === 401) return { refused: answer.code === 'ACCOUNT_DELETED' ? 'deleted' : 'ended' };
      const user = readUser(answer.user);
      if (!user) throw new Error(UNREACHABLE);
      return { user };
    },

    async endSession(token) {
      // The empty body is what makes `ask` send a POST.
      await ask('sign-out', { token, body: {} });
    },
  };
}
