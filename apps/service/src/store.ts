import { chmod, mkdir, readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { removeUnfinished, saveJson } from '@varnok/common/atomic-file';
import { errorCode } from '@varnok/common/error-code';
import { createSerialQueue } from '@varnok/common/serial-queue';
import { isRecord } from '@varnok/desktop/shared/values';
import * as v from 'valibot';

/** Lists that change together. */
type Lists = Record<string, readonly unknown[]>;

/** Lists kept in one JSON file. A kill leaves it as it was before a change or as it is after it. */
export interface Stored<T extends Lists> {
  /** What is on disk; never changed in place. */
  readonly value: Readonly<T>;
  /**
   * Lets the step change a copy, stores that and only then shows it. Steps run one after
   * another; one that throws changes nothing.
   */
  change<R>(step: (draft: T) => R): Promise<R>;
}

export interface Store {
  /** Path of a file or folder in the store. */
  path(...names: string[]): string;
  /**
   * Opens `<name>.json`; `read` makes a whole value of whatever was stored, nothing included, or fails.
   * Where the file is damaged or missing, its copy takes its place.
   */
  open<T extends Lists>(name: string, read: (stored: unknown) => T): Promise<Stored<T>>;
}

export async function openStore(folder: string): Promise<Store> {
  await mkdir(folder, { recursive: true });
  await chmod(folder, 0o700);
  const queue = createSerialQueue();
  const path = (...names: string[]) => join(folder, ...names);
  return {
    path,
    async open(name, read) {
      const file = path(`${name}.json`);
      // Damage from outside seldom hits both; and without their accounts nobody finds their chats again.
      const copy = path(`${name}.copy.json`);
      await Promise.all([file, copy].map(removeUnfinished));
      const found = await Promise.all([file, copy].map((each) => load(each, read)));
      const best = found.find((each) => each?.isWhole) ?? found.find((each) => each?.value);
      const locked = found.find((each) => each?.failure);
      // Another program may hold it for a moment, and without it everybody would lose their account.
      if (!best && locked) throw locked.failure;
      let value = best?.value ?? read(undefined);
      for (const [index, target] of [file, copy].entries()) {
        const loaded = found[index];
        // The next change would write over what may still be rescued.
        if (loaded && !loaded.isWhole) await rename(target, `${target}.damaged`).catch(console.error);
        if (best && !(loaded?.isWhole && isDeepStrictEqual(loaded.value, value))) await saveIfPossible(target, value);
      }
      return {
        get value() {
          return value;
        },
        change: (step) =>
          queue.run(name, async () => {
            const draft = structuredClone(value);
            const result = step(draft);
            await saveJson(file, draft);
            value = draft;
            await saveIfPossible(copy, draft);
            return result;
          }),
      };
    },
  };
}

interface Loaded<T> {
  /** Nothing of a file in which nothing can be read. */
  value?: T;
  /** Everything in the file could be read. */
  isWhole: boolean;
  /** Why the file could not even be opened. */
  failure?: unknown;
}

/** Nothing when there is no such file. */
async function load<T extends Lists>(file: string, read: (stored: unknown) => T): Promise<Loaded<T> | undefined> {
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? undefined : { isWhole: false, failure: error };
  }
  try {
    const stored: unknown = JSON.parse(text);
    const value = read(stored);
    return { value, isWhole: isWhole(stored, value) };
  } catch {
    return { isWhole: false };
  }
}

/** Whether reading has dropped neither a list nor an entry. */
function isWhole(stored: unknown, value: Lists): boolean {
  const lists = isRecord(stored) ? Object.entries(stored) : [];
  return lists.length > 0 && lists.every(([name, list]) => Array.isArray(list) && list.length === value[name]?.length);
}

async function saveIfPossible(file: string, value: unknown): Promise<void> {
  await saveJson(file, value).catch((error: unknown) => console.error(error));
}

/** A stored list whose unreadable entries are dropped. */
export function listOf<S extends v.GenericSchema>(entry: S) {
  const readable = (value: unknown): v.InferOutput<S>[] => {
    const { success, output } = v.safeParse(entry, value);
    return success ? [output] : [];
  };
  return v.optional(
    v.pipe(
      v.array(v.unknown()),
      v.transform((list) => list.flatMap(readable)),
    ),
    [],
  );
}

/** Whether less than `life` milliseconds lie between the two times, even when the clock was set back between them. */
export function isWithin(life: number, since: number, now: number): boolean {
  return Math.abs(now - since) < life;
}
