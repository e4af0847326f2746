import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from 'node:crypto';
import { Refusal } from '../http/answer';
import type { Account } from './account-records';

export const SHORTEST_PASSWORD = 8;
export const TOO_SHORT = `Choose a password with at least ${SHORTEST_PASSWORD} characters.`;
export const WRONG_PASSWORD = 'This password is not right. Try again.';

/** About a fifth of a second and 32 MiB for each guess. */
const COST = { N: 2 ** 15, r: 8, p: 3 };
const LENGTH = 32;

const FREE_FAILURES = 5;
const LONGEST_WAIT_MS = 60_000;

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16);
  const key = await derive(password, salt, COST);
  return [COST.N, COST.r, COST.p, salt.toString('base64'), key.toString('base64')].join('$');
}

async function matches(password: string, hash: string): Promise<boolean> {
  const [N, r, p, salt = '', key = ''] = hash.split('$');
  const derived = await derive(password, Buffer.from(salt, 'base64'), { N: Number(N), r: Number(r), p: Number(p) });
  const wanted = Buffer.from(key, 'base64');
  return wanted.length === derived.length && timingSafeEqual(derived, wanted);
}

function derive(password: string, salt: Buffer, cost: typeof COST): Promise<Buffer> {
  const options: ScryptOptions = { ...cost, maxmem: 2 * 128 * cost.N * cost.r };
  return new Promise((resolve, reject) => {
    // The same letters can be typed as different characters.
    scrypt(password.normalize('NFKC'), salt, LENGTH, options, (error, key) => (error ? reject(error) : resolve(key)));
  });
}

export interface PasswordCheck {
  /** Whether it is the account's password; refuses to look when too many guesses came before. */
  isRight: (account: Pick<Account, 'id' | 'passwordHash'>, password: unknown) => Promise<boolean>;
}

/**
 * Slows guessing down without ever locking the user out: after a few failures each further
 * guess has to wait, a minute at most.
 */
export function createPasswordCheck(elapsed: () => number = () => performance.now()): PasswordCheck {
  // Steady time: setting the computer's clock neither shortens nor prolongs a wait.
  const failures = new Map<string, { count: number; next: number }>();
  return {
    async isRight({ id, passwordHash }, password) {
      const { count, next } = failures.get(id) ?? { count: 0, next: 0 };
      const wait = next - elapsed();
      if (wait > 0) throw tooMany(wait);
      // Counted before the slow look, or guesses made at the same time would all be free.
      const pause = count + 1 < FREE_FAILURES ? 0 : Math.min(1000 * 2 ** (count + 1 - FREE_FAILURES), LONGEST_WAIT_MS);
      failures.set(id, { count: count + 1, next: elapsed() + pause });
      const right = typeof password === 'string' && (await matches(password, passwordHash));
      if (right) failures.delete(id);
      return right;
    },
  };
}

function tooMany(waitMs: number): Refusal {
  const seconds = Math.ceil(waitMs / 1000);
  const time = seconds === 1 ? '1 second' : `${seconds} seconds`;
  return new Refusal(429, `Too many attempts. Try again in ${time}.`, 'TOO_MANY_ATTEMPTS');
}
