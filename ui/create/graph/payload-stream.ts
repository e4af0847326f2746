import { type CreatePayload, hasPayload, referenceKey } from './payloads';

interface StreamValue {
  payload: CreatePayload;
  /** Passed on by its source rather than made there. */
  forwarded: boolean;
}

/** What a node gives on, to any number of readers. Nothing comes through twice. */
export interface PayloadStream {
  push: (payload: CreatePayload, forwarded?: boolean) => void;
  /** With an error, every reader throws it. */
  close: (error?: Error) => void;
  /** From the first value on, whenever the reading begins. */
  read: () => AsyncGenerator<StreamValue, void>;
}

export function payloadStream(): PayloadStream {
  const values: StreamValue[] = [];
  const seen = new Set<string>();
  let listeners: (() => void)[] = [];
  let hasEnded = false;
  let failure: Error | undefined;

  const isNew = (key: string) => !seen.has(key) && Boolean(seen.add(key));
  const wake = () => {
    const waiting = listeners;
    listeners = [];
    for (const listener of waiting) listener();
  };
  return {
    push({ instructions, references }, forwarded = false) {
      if (hasEnded) return;
      const payload = {
        instructions: instructions.filter(({ id }) => isNew(`text:${id}`)),
        references: references.filter((reference) => isNew(referenceKey(reference))),
      };
      if (!hasPayload(payload)) return;
      values.push({ payload, forwarded });
      wake();
    },
    close(error) {
      if (hasEnded) return;
      hasEnded = true;
      failure = error;
      wake();
    },
    async *read() {
      for (let at = 0; ; ) {
        if (failure) throw failure;
        const value = values[at];
        if (value) {
          at += 1;
          yield value;
        } else if (hasEnded) {
          return;
        } else {
          await new Promise<void>((resolve) => listeners.push(resolve));
        }
      }
    },
  };
}
