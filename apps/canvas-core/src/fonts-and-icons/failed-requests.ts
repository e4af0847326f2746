const WAIT_MS = 10 * 60_000;

/** Remembers for ten minutes what a service did not give, so that nobody waits for it again at once. */
export interface FailedRequests<Outcome> {
  get(key: string): Outcome | undefined;
  add(key: string, outcome: Outcome): void;
}

export function createFailedRequests<Outcome>(now: () => number = Date.now): FailedRequests<Outcome> {
  const failures = new Map<string, { readonly until: number; readonly outcome: Outcome }>();
  const forgetOld = () => {
    for (const [key, { until }] of failures) if (until <= now()) failures.delete(key);
  };
  return {
    get(key) {
      forgetOld();
      return failures.get(key)?.outcome;
    },
    add(key, outcome) {
      forgetOld();
      failures.set(key, { until: now() + WAIT_MS, outcome });
    },
  };
}
