/** Seconds: the mark travels, then the last words arrive. */
const TRAVEL = 1.34;
const END = 1.64;
/** Width of the mark at rest against the splash, and how far it rises; both at a window 700 pixels high. */
const REST = 76 / 89;
const RISE = 133;

const clamp = (x: number) => Math.min(Math.max(x, 0), 1);
const smooth = (x: number) => x * x * (3 - 2 * x);
const smoother = (x: number) => x * x * x * (10 + x * (6 * x - 15));

/** The mark after `t` seconds; its opacity goes on from wherever the pulse stood. */
export function markAt(t: number, scale: number, startOpacity: number) {
  const e = smoother(clamp(t / TRAVEL));
  return {
    opacity: t < 0.36 ? startOpacity + (1 - startOpacity) * smooth(t / 0.36) : null,
    rise: RISE * scale * e,
    scale: 1 - e * (1 - REST * scale),
  };
}

/** Heading, text, button and status line follow each other. */
export function partAt(t: number, index: number) {
  const lag = Math.min(index, 2);
  const r = clamp((t - 0.42 - 0.12 * lag) / 0.98);
  return { opacity: smooth(clamp(1.24 * r)), drop: (1 - r) ** 3 * (56 + 12 * lag) };
}

/** Moves the mark from the splash to its place and brings in the words. Answers the function that stops it. */
export function playLogoIntro(page: HTMLElement, startOpacity: number): () => void {
  const mark = page.querySelector<HTMLElement>('.sign-in-mark');
  const content = page.querySelector<HTMLElement>('main');
  if (!mark || !content) return () => {};
  const parts = [...content.children].filter((child) => child instanceof HTMLElement);
  const started = performance.now();
  let frame = 0;

  const stop = () => {
    cancelAnimationFrame(frame);
    for (const element of [mark, ...parts]) element.removeAttribute('style');
    content.inert = false;
  };
  const step = (now: number) => {
    const t = Math.max(0, now - started) / 1000;
    if (t >= END || !content.isConnected) return stop();
    const { opacity, rise, scale } = markAt(t, Math.min(1, innerHeight / 700), startOpacity);
    mark.style.opacity = opacity === null ? '' : String(opacity);
    mark.style.transform = `translateY(${-rise}px) scale(${scale})`;
    content.inert = t < 0.66;
    parts.forEach((part, index) => {
      const { opacity: seen, drop } = partAt(t, index);
      part.style.opacity = String(seen);
      part.style.transform = `translateY(${drop}px)`;
    });
    frame = requestAnimationFrame(step);
  };
  step(started);
  return stop;
}
