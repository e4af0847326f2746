import { type Dots, dotMotions, ease, type Motion, mix, type Situation } from './dot-motions';

/** Milliseconds from one situation to another. */
const LENGTH = 1100;
/** Changes in quick succession nest; deeper than this they would only cost time. */
const MAX_NESTING = 4;
/** Moment of the still picture under reduced motion, in seconds. */
const STILL = 0.8;

export interface DotBlend {
  /** Dots at a time in milliseconds. */
  dotsAt(time: number, still: boolean): Dots;
  change(next: Situation, time: number): void;
}

/** Moves the dots from one situation to the next without a jump. */
export function createBlend(start: Situation): DotBlend {
  let target = start;
  let from: Motion = dotMotions[start];
  let nesting = 0;
  let changed = Number.NEGATIVE_INFINITY;

  const progress = (time: number) => ease(Math.min(1, (time - changed) / LENGTH));
  const between =
    (a: Motion, b: Motion, u: number) =>
    (s: number): Dots => {
      const [a1, a2] = a(s);
      const [b1, b2] = b(s);
      return [mix(a1, b1, u), mix(a2, b2, u)];
    };

  return {
    dotsAt(time, still) {
      const to = dotMotions[target];
      return still ? to(STILL) : between(from, to, progress(time))(time / 1000);
    },
    change(next, time) {
      if (next === target) return;
      const share = progress(time);
      const current = dotMotions[target];
      if (share >= 1 || (nesting === MAX_NESTING && share >= 0.5)) {
        from = current;
        nesting = 0;
      } else if (nesting < MAX_NESTING) {
        from = between(from, current, share);
        nesting += 1;
      }
      target = next;
      changed = time;
    },
  };
}
