import { chmod, mkdir, readFile, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { removeUnfinished, saveJson } from '@varnok/common/atomic-file';
import { createSerialQueue } from '@varnok/common/serial-queue';
import * as v from 'valibot';

/** A value kept in one JSON file. A kill leaves it as it was before a change or as it is after it. */
export interface Stored<T> {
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
  /** Opens `<name>.json`; `read` makes a whole value of whatever was stored, nothing included. */
  open<T>(name: string, read: (stored: unknown) => T): Promise<Stored<T>>;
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
      await removeUnfinished(file);
      let value = read(await readJson(file));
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
            return result;
          }),
      };
    },
  };
}

async function readJson(file: string): Promise<unknown> {
  let text: string;
  try {
    text = await readFile(file, 'utf8');
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return undefined;
    throw error;
  }
  try {
    return JSON.parse(text);
  } catch {
    // Damaged from outside. The next change would write over what may still be rescued.
    await rename(file, `${file}.damaged`);
    return undefined;
  }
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
