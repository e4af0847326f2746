/** Raised with the given signal, or once the time is over. */
export function withTimeLimit(signal: AbortSignal, limitMs: number): AbortSignal {
  const limit = AbortSignal.timeout(limitMs);
  // A limit that nobody listens to is collected as garbage, although `any` refers to it, and then never comes.
  limit.addEventListener('abort', () => {}, { once: true });
  return AbortSignal.any([signal, limit]);
}
