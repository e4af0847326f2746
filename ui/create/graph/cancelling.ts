/** Why a signal was aborted. The browser's own reason is no sentence for people. */
export function cancelReason({ reason }: AbortSignal): Error {
  return reason instanceof Error && !(reason instanceof DOMException) ? reason : new Error('Sequence cancelled.');
}

export function throwIfCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw cancelReason(signal);
}
