import { resolve } from 'node:path';
import { inGroups } from '@varnok/common/in-groups';
import { isInside } from '@varnok/common/is-inside';
import { FILES_AT_ONCE, hashOf, readContent } from '../files/file-content';
import { statsOf } from '../files/modes';
import { behindLinks } from '../files/paths';
import type { SeenFile, Session } from './session';

/*
 * What an agent takes to be in files. From that it writes whole new texts, which would take away what others wrote
 * meanwhile. Each content is kept with the message that told it, and goes with that one when it is undone.
 */

/** Where the agent is told something. */
interface Told {
  session: Session;
  message: string;
}

/** Larger files aren't read. */
const MAX_BYTES = 20 * 1024 * 1024;
/** Words of a command that are looked up. */
const MAX_NAMED = 100;

/** By path: who wrote a file last, of those that say so. The user has no session. */
const writers = new Map<string, { session?: string; at: number }>();

/** To be told right before an agent's tool or an editor of Varnok writes a file. */
export const noteWriter = (path: string, session?: Session) =>
  void writers.set(path, { session: session?.id, at: Date.now() });

/** What the agent read, or wrote itself: null when it deleted the file. */
export function noteFile({ session, message }: Told, path: string, content: Buffer | null): void {
  const seen = { message, path, hash: content && hashOf(content) };
  const last = lastSeen(session, path);
  if (last?.hash !== seen.hash || isForgotten(session, last)) session.keepIfPossible({ seen });
}

const lastSeen = (session: Session, path: string) => session.seen.findLast((each) => each.path === path);

/** Somebody else changed it since the agent saw it: a whole new text would take their work away. */
export const isOutdated = (session: Session, path: string, content: Buffer): boolean =>
  content.length <= MAX_BYTES && isNews(session, path, hashOf(content));

/** The agent neither read it nor wrote it, as far as it remembers. */
export function isUnknown(session: Session, path: string, { length }: Buffer): boolean {
  const seen = lastSeen(session, path);
  return length > 0 && length <= MAX_BYTES && (!seen || isForgotten(session, seen));
}

/** Of all that came before a digest the agent has only that. */
function isForgotten({ messages, records }: Session, { message }: SeenFile): boolean {
  const last = messages.findIndex(({ id }) => id === records.digest?.after);
  return messages.findIndex(({ id }) => id === message) <= last;
}

/**
 * Whatever the agent hasn't seen may be somebody's work, however soon it came: a formatter that answers an edit can't be
 * told from a person who saves.
 */
function isNews(session: Session, path: string, hash: string | null): boolean {
  const seen = lastSeen(session, path);
  if (seen) return seen.hash !== hash;
  const writer = writers.get(path);
  return writer !== undefined && writer.session !== session.id && writer.at >= session.records.created;
}

/** How far a text was shown that others had changed, by session and path. */
const shown = new WeakMap<Session, Map<string, { hash: string; next: number }>>();

/**
 * Lines that the agent read, up to the one that comes `next`. What is new may stand anywhere, so a text that others
 * changed is known again only when all of it was shown, however many answers that took.
 */
export function noteLines(told: Told, path: string, content: Buffer, first: number, next?: number): void {
  const { session } = told;
  if (!isOutdated(session, path, content)) return noteFile(told, path, content);
  const parts = shown.get(session) ?? new Map<string, { hash: string; next: number }>();
  shown.set(session, parts);
  const hash = hashOf(content);
  const part = parts.get(path);
  const end = part?.hash === hash ? part.next : 1;
  if (first > end) return;
  if (next === undefined) noteFile(told, path, content);
  else parts.set(path, { hash, next: Math.max(next, end) });
}

/**
 * Runs a command. The agent has looked at the `named` files, unless the result is shown only in part or they are
 * different afterwards: the command may have changed any file, and so may somebody else meanwhile. Answers which of
 * those it had seen before are different.
 */
export async function noteCommand<Result>(
  { session, message }: Told,
  run: () => Promise<Result>,
  named: readonly string[],
  isWhole: (result: Result) => boolean,
): Promise<{ result: Result; changed: string[] }> {
  const seen = new Set(session.seen.map(({ path }) => path));
  const before = await hashesOf([...new Set([...seen, ...named])]);
  const result = await run();
  const changed: string[] = [];
  for (const [path, hash] of await hashesOf([...before.keys()])) {
    if (hash === null) continue;
    const isSame = hash === before.get(path);
    if (seen.has(path) && !isSame) changed.push(path);
    if (!seen.has(path) && isSame && isWhole(result) && !isNews(session, path, hash)) {
      session.keepIfPossible({ seen: { message, path, hash } });
    }
  }
  return { result, changed };
}

/** Hashes of files that have not changed since; most of what a long session has seen is as it was. */
const hashes = new Map<string, { changed: number; hash: string }>();
/** Some file systems count time in steps of two seconds. */
const CLOCK_MS = 2000;

/** By path, null for nothing; without what can't be read. */
async function hashesOf(paths: readonly string[]): Promise<Map<string, string | null>> {
  const found = await inGroups(paths, FILES_AT_ONCE, async (path): Promise<[string, string | null][]> => {
    const { size = 0, ctimeMs: changed = 0 } = statsOf(path) ?? {};
    const known = hashes.get(path);
    if (known?.changed === changed) return [[path, known.hash]];
    const file = size > MAX_BYTES ? undefined : await readContent(path).catch(() => undefined);
    if (!file) return file === null ? [[path, null]] : [];
    const hash = hashOf(file.content);
    if (changed < Date.now() - CLOCK_MS) hashes.set(path, { changed, hash });
    return [[path, hash]];
  });
  return new Map(found.flat());
}

/** The files that a command names, "cat notes.md" for example. */
export async function filesNamedIn(command: string, folder: string): Promise<string[]> {
  const words = new Set(command.split(/[\s'"`;|&<>()=]+/).filter(Boolean));
  const paths = await Promise.all([...words].slice(0, MAX_NAMED).map((word) => behindLinks(resolve(folder, word))));
  return paths.filter((path) => isInside(folder, path));
}
