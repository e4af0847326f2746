import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { removeUnfinished, saveJson } from '@varnok/common/atomic-file';
import { defaultUserData } from '@varnok/common/user-data';
import * as v from 'valibot';

const user = v.object({ id: v.string(), email: v.string(), name: v.string(), image: v.nullable(v.string()) });
const session = v.object({
  /** Who gave the token; nobody else is shown it. */
  service: v.string(),
  /** Null once the service has refused it. */
  token: v.nullable(v.string()),
  user,
});
export type User = v.InferOutput<typeof user>;
export type Session = v.InferOutput<typeof session>;

/** Where this computer's sign-in is kept, readable by the user only. */
export function sessionFile(userData = process.env.VARNOK_USER_DATA || defaultUserData()): string {
  return join(userData, 'account.json');
}

export const readUser = (value: unknown): User | undefined => {
  const { success, output } = v.safeParse(user, value);
  return success ? output : undefined;
};

/** Nothing also when the file is damaged: signing in again writes a new one. */
export async function readSession(file: string): Promise<Session | undefined> {
  await removeUnfinished(file);
  try {
    return v.parse(session, JSON.parse(await readFile(file, 'utf8')));
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code !== 'ENOENT') throw error;
    return undefined;
  }
}

export async function writeSession(file: string, value: Session | undefined): Promise<void> {
  if (value) await saveJson(file, value);
  else await rm(file, { force: true });
}
