const LOOK_MS = 10_000;
/** Clocks are set and timers come late by less than this. */
const ASLEEP_MS = 20_000;

/** The wall clock goes on while the system sleeps, the clock of this process does not. */
export function watchForResume(resumed: () => void): void {
  let offset = Date.now() - performance.now();
  const timer = setInterval(() => {
    const now = Date.now() - performance.now();
    if (now - offset > ASLEEP_MS) resumed();
    offset = now;
  }, LOOK_MS);
  timer.unref();
}
