/** Completes when everything that is due now has been done. */
export const soon = () =>
  new Promise<void>((resolve) => {
    const channel = new MessageChannel();
    channel.port1.onmessage = () => resolve();
    channel.port2.postMessage(null);
  });

export const frames = (count: number) =>
  new Promise<void>((resolve) => {
    const next = (left: number) => (left === 0 ? resolve() : requestAnimationFrame(() => next(left - 1)));
    next(count);
  });

/** Milliseconds of work from `start` until the picture that shows it is painted, without waiting for the frame. */
export async function workOf(start: () => void): Promise<number> {
  const from = performance.now();
  start();
  await soon();
  const spent = performance.now() - from;
  const frame = await new Promise<number>((resolve) => requestAnimationFrame(() => resolve(performance.now())));
  await soon();
  return spent + performance.now() - frame;
}
