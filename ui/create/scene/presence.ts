import { prefersReducedMotion } from '@varnok/shell/lib/use-reduced-motion';
import { useState } from 'react';
import type { Scene } from './scene';

const ENTER_MS = 320;
const EXIT_MS = 190;
/** Nothing is scaled to nothing: it would have no size to measure. */
const LEAST = 0.001;

/** Comes a little too large and settles. */
const enter = (progress: number) => 1 + 2.2 * (progress - 1) ** 3 + 1.2 * (progress - 1) ** 2;
/** Swells a little before it goes. */
const exit = (progress: number) =>
  progress < 0.25 ? -0.05 * Math.sin((progress / 0.25) * Math.PI) : ((progress - 0.25) / 0.75) ** 2;

/** How much of something is there: it grows in and shrinks away, from wherever it is. */
export class Presence {
  value = LEAST;
  readonly #scene: Scene;
  readonly #changed: (value: number) => void;
  #stop = () => {};

  constructor(scene: Scene, changed: (value: number) => void) {
    this.#scene = scene;
    this.#changed = changed;
  }

  /** Calls `done` once it has arrived. */
  show(visible: boolean, done = () => {}): void {
    this.#stop();
    const from = this.value;
    const target = visible ? 1 : 0;
    let elapsed = 0;
    this.#stop = this.#scene.move((_, passed) => {
      elapsed += passed;
      const progress = prefersReducedMotion() ? 1 : Math.min(1, elapsed / (visible ? ENTER_MS : EXIT_MS));
      this.value = Math.max(LEAST, from + (target - from) * (visible ? enter : exit)(progress));
      this.#changed(this.value);
      if (progress < 1) return true;
      done();
      return false;
    });
  }

  end(): void {
    this.#stop();
  }
}

export interface PresenceEntry<T> {
  key: string;
  value: T;
  visible: boolean;
}

/** The items, and those that are gone but still on their way out. `exited` forgets one of these. */
export function usePresenceList<T>(items: readonly T[], keyOf: (item: T) => string) {
  const [list, setList] = useState<{ source: readonly T[]; entries: readonly PresenceEntry<T>[] }>({
    source: [],
    entries: [],
  });
  let { entries } = list;
  if (items.length !== list.source.length || items.some((item, at) => item !== list.source[at])) {
    const current = items.map((value) => ({ key: keyOf(value), value, visible: true }));
    const keys = new Set(current.map(({ key }) => key));
    const leaving = entries.filter(({ key }) => !keys.has(key)).map((entry) => ({ ...entry, visible: false }));
    entries = [...current, ...leaving];
    setList({ source: items, entries });
  }
  const exited = (key: string) =>
    setList(({ source, entries: all }) => ({
      source,
      entries: all.filter((each) => each.visible || each.key !== key),
    }));
  return { entries, exited };
}
