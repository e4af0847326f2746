import type { Cancelable, Listen } from './application-host';

/** An event with its listeners: `on` for those who listen, `emit` for the owner. */
export interface Signal<T = void> {
  readonly on: Listen<T>;
  emit(event: T): void;
}

export function signal<T = void>(): Signal<T> {
  const listeners = new Set<{ call: (event: T) => void }>();
  return {
    on(call) {
      const entry = { call };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
    emit(event) {
      for (const { call } of Array.from(listeners)) {
        try {
          call(event);
        } catch (error) {
          // One faulty listener must not keep the event from the others.
          console.error(error);
        }
      }
    },
  };
}

/** Raises a cancelable event; false when a listener cancelled it. */
export function permitted<T extends object>(target: Signal<Cancelable & T>, details: T): boolean {
  let stands = true;
  target.emit({ ...details, cancel: () => (stands = false) });
  return stands;
}
