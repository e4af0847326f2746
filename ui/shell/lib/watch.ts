import type { StoreApi } from 'zustand/vanilla';

/** Runs `act` whenever the selected value changes; a list changes with its items. */
export function watch<S, V>(store: StoreApi<S>, select: (state: S) => V, act: (value: V) => void): () => void {
  let last = select(store.getState());
  return store.subscribe((state) => {
    const next = select(state);
    if (isSame(last, next)) return;
    last = next;
    act(next);
  });
}

function isSame(a: unknown, b: unknown): boolean {
  if (!Array.isArray(a) || !Array.isArray(b)) return Object.is(a, b);
  return a.length === b.length && a.every((item, at) => Object.is(item, b[at]));
}
