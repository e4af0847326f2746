const MOST = 50;

/**
 * Where the reader was in each file, by its address, as long as the page lives.
 * Each viewer keeps a record of its own kind.
 */
const states = new Map<string, object>();

export function viewerState<T extends object>(url: string): Partial<T> {
  return (states.get(url) ?? {}) as Partial<T>;
}

/** The oldest of too many is forgotten. */
export function saveViewerState(url: string, state: object) {
  states.delete(url);
  states.set(url, state);
  if (states.size > MOST) states.delete(states.keys().next().value ?? '');
}
