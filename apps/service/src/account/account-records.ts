import { randomUUID } from 'node:crypto';
import type { AccountUser } from '@varnok/desktop/shared/service-records';
import * as v from 'valibot';
import { Refusal } from '../http/answer';
import { listOf, type Store, type Stored } from '../store';

/** Times are milliseconds since the epoch; every `…Hash` is all that is kept of a token. */
const account = v.object({
  id: v.string(),
  email: v.string(),
  name: v.string(),
  passwordHash: v.string(),
  photo: v.nullable(v.object({ id: v.string(), type: v.string() })),
});
const session = v.object({
  /** Names the session to its account's devices; it opens nothing. */
  id: v.string(),
  account: v.string(),
  tokenHash: v.string(),
  userAgent: v.string(),
  createdAt: v.number(),
  /** When the password was last given in this session. */
  passwordAt: v.number(),
});
const deviceCode = v.object({
  /** Becomes the id of the session. */
  id: v.string(),
  codeHash: v.string(),
  userCode: v.string(),
  userAgent: v.string(),
  createdAt: v.number(),
  /** Who approved it. */
  account: v.nullable(v.string()),
  denied: v.boolean(),
});
const emailChange = v.object({
  account: v.string(),
  email: v.string(),
  /** The link sent to the old address was opened, the one to the new address not yet. */
  approved: v.boolean(),
  linkHash: v.string(),
  createdAt: v.number(),
});
const deletion = v.object({
  account: v.string(),
  operation: v.string(),
  done: v.boolean(),
  /** Tokens that ended with the account and may still ask how far its deletion is. */
  tokenHashes: v.array(v.string()),
  createdAt: v.number(),
});
const accountRecords = v.object({
  accounts: listOf(account),
  sessions: listOf(session),
  deviceCodes: listOf(deviceCode),
  emailChanges: listOf(emailChange),
  deletions: listOf(deletion),
});

export type Account = v.InferOutput<typeof account>;
export type Session = v.InferOutput<typeof session>;
export type DeviceCode = v.InferOutput<typeof deviceCode>;
/** One file, so that what belongs together changes together. */
export type AccountRecords = v.InferOutput<typeof accountRecords>;

export function openAccounts(store: Store): Promise<Stored<AccountRecords>> {
  return store.open('accounts', (stored) => v.parse(accountRecords, stored ?? {}));
}

export function findAccount({ accounts }: AccountRecords, id: string): Account {
  const found = accounts.find((entry) => entry.id === id);
  // It was deleted while its request was on the way.
  if (!found) throw signedOut();
  return found;
}

export function addAccount({ accounts }: AccountRecords, email: string, passwordHash: string): Account {
  const [name = email] = email.split('@');
  const added = { id: randomUUID(), email, name, passwordHash, photo: null };
  accounts.push(added);
  return added;
}

export const signedOut = () => new Refusal(401, 'Sign in to continue.', 'UNAUTHORIZED');

/** Also ends the device code that the session came from; it could open the session again. */
export function endSessions(
  records: AccountRecords,
  ends: (session: { id: string; account: string | null }) => boolean,
) {
  records.sessions = records.sessions.filter((entry) => !ends(entry));
  records.deviceCodes = records.deviceCodes.filter((entry) => !ends(entry));
}

export function userOf({ id, email, name, photo }: Account): AccountUser {
  // A path, since the page loads pictures from its own origin alone; a new one for each photo.
  return { id, email, name, image: photo && `/api/account/avatar?v=${photo.id}` };
}

/** One spelling for each address; nothing when it can't be one. */
export function readEmail(text: unknown): string | undefined {
  if (typeof text !== 'string') return undefined;
  const email = text.trim().toLowerCase();
  return email.length <= 254 && /^[^\s@]+@[^\s@]+$/.test(email) ? email : undefined;
}
