export interface PendingCalls {
  /** Gives the call the next number, hands it to `send` and waits for the answer. */
  call(send: (id: number) => void): Promise<unknown>;
  /** Answers a call; numbers that nobody waits for are ignored. */
  resolve(id: unknown, result: unknown): void;
  /** The message should be a sentence; anything else is told as it came. */
  reject(id: unknown, message: unknown): void;
  /** Fails all calls, now and from now on. */
  fail(failure: Error): void;
}

/** Calls to a process whose answers come by number and in any order. */
export function createPendingCalls(): PendingCalls {
  const waiting = new Map<unknown, { resolve(result: unknown): void; reject(failure: Error): void }>();
  let next = 1;
  let ended: Error | undefined;
  const take = (id: unknown) => {
    const caller = waiting.get(id);
    waiting.delete(id);
    return caller;
  };
  return {
    call(send) {
      if (ended) return Promise.reject(ended);
      const id = next++;
      return new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject });
        send(id);
      });
    },
    resolve: (id, result) => take(id)?.resolve(result),
    reject: (id, message) =>
      take(id)?.reject(new Error(typeof message === 'string' ? message : JSON.stringify(message))),
    fail(failure) {
      ended = failure;
      for (const caller of waiting.values()) caller.reject(failure);
      waiting.clear();
    },
  };
}
