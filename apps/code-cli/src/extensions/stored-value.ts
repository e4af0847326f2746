import { copyFile, readFile } from 'node:fs/promises';
import { saveJson } from '@varnok/common/atomic-file';
import { errorCode } from '@varnok/common/error-code';
import { createSerialQueue } from '@varnok/common/serial-queue';
import * as v from 'valibot';

/** A JSON file that only its owner here reads and writes. */
export interface StoredValue<Value> {
  read(): Promise<Value>;
  /** One change after another; each is on disk when it completes. */
  change(make: (old: Value) => Value): Promise<void>;
}

export function storedValue<Schema extends v.GenericSchema>(
  file: string,
  schema: Schema,
  empty: v.InferOutput<Schema>,
): StoredValue<v.InferOutput<Schema>> {
  const queue = createSerialQueue();
  let known: Promise<v.InferOutput<Schema>> | undefined;
  const load = async () => {
    const text = await readFile(file, 'utf8').catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    });
    if (text === undefined) return empty;
    try {
      return v.parse(schema, JSON.parse(text));
    } catch {
      // The next change would write over what somebody may still want to mend.
      await copyFile(file, `${file}.damaged`);
      return empty;
    }
  };
  const read = () => {
    known ??= load().catch((error: unknown) => {
      known = undefined;
      throw error;
    });
    return known;
  };
  return {
    read,
    change: (make) =>
      queue.run(file, async () => {
        const next = make(await read());
        await saveJson(file, next);
        known = Promise.resolve(next);
      }),
  };
}
