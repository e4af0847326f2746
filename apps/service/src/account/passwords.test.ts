/*
 * Checks password hashing and the slowing of guesses against one shared account, whose hash is
 * made once. The second test passes its own clock, so waits of a minute take no real time.
 */
import { beforeAll, expect, test } from 'vitest';
import { createPasswordCheck, hashPassword } from './passwords';

let account: { id: string; passwordHash: string };
beforeAll(async () => {
  account = { id: 'a', passwordHash: await hashPassword('caf\u00e9 noir') };
});

test('the same password gives another hash each time and is known however its letters were typed', async () => {
  expect(await hashPassword('caf\u00e9 noir')).not.toBe(account.passwordHash);
  const { isRight } = createPasswordCheck();
  // Here the accent is a separate character; normalising joins it with the e before hashing.
  expect(await isRight(account, 'cafe\u0301 noir')).toBe(true);
  expect(await isRight(account, 'cafe noir')).toBe(false);
  expect(await isRight(account, undefined)).toBe(false);
});

test('guesses are slowed, all at once or one by one, but the right password always comes through', async () => {
  let time = 0;
  const { isRight } = createPasswordCheck(() => time);
  // Four failures are free and the fifth sets a wait of 1 second, so the other 15 are refused.
  const guesses = await Promise.allSettled(Array.from({ length: 20 }, () => isRight(account, 'guess')));
  expect(guesses.filter(({ status }) => status === 'fulfilled')).toHaveLength(5);
  await expect(isRight(account, 'caf\u00e9 noir')).rejects.toThrow('Too many attempts. Try again in 1 second.');

  // The waits double from 2 seconds at failure 6 to 32 at failure 10; failure 11 would give 64 and
  // is capped at 60.
  for (let failures = 6; failures <= 12; failures++) {
    time += 60_000;
    expect(await isRight(account, 'guess')).toBe(false);
  }
  await expect(isRight(account, 'guess')).rejects.toThrow('Too many attempts. Try again in 60 seconds.');
  expect(await isRight({ ...account, id: 'b' }, 'guess')).toBe(false);
  time += 60_000;
  expect(await isRight(account, 'caf\u00e9 noir')).toBe(true);
  // The right password cleared the count, so this guess is looked at instead of refused.
  expect(await isRight(account, 'guess')).toBe(false);
});
