import type { WorkingDotsMessage } from './working-dots-worker';

let worker: Worker | undefined;
const numbers = new WeakMap<HTMLCanvasElement, number>();
let registered = 0;

/** One worker draws every indicator of the page. */
export function postToWorkingDots(message: WorkingDotsMessage, transfer: Transferable[] = []) {
  worker ??= new Worker(new URL('./working-dots-worker.ts', import.meta.url), {
    type: 'module',
    name: 'working-dots-worker',
  });
  worker.postMessage(message, transfer);
}

/** A canvas can be handed over only once; from then on it goes by this number. */
export function registerWorkingCanvas(element: HTMLCanvasElement): number {
  const known = numbers.get(element);
  if (known) return known;
  registered += 1;
  numbers.set(element, registered);
  const canvas = element.transferControlToOffscreen();
  postToWorkingDots({ type: 'canvas', id: registered, canvas }, [canvas]);
  return registered;
}
