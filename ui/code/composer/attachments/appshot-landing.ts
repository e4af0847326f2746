import type { QueuedAppshot } from '@varnok/shell/appshots/appshot-queue';
import { desktop } from '@varnok/shell/bridge';
import { prefersReducedMotion } from '@varnok/shell/lib/use-reduced-motion';

/** Appshots whose card has appeared; one that comes back after a failed send just stands there. */
const landedAppshots = new Set<string>();

/** The card shows after this time at the latest, whatever becomes of the flight. */
const LONGEST_FLIGHT = 4000;
const FADE = { duration: 160, easing: 'ease-out' };
const GLOW = { duration: 520, easing: 'ease-out' };
const POP = { duration: 260, easing: 'cubic-bezier(.3, 1.4, .5, 1)' };

/**
 * The shell flies the picture from the captured window onto the card, which
 * stays out of sight until then. Only the first call for an appshot does anything.
 */
export function landAppshot(
  { id, flight }: Pick<QueuedAppshot, 'id' | 'flight'>,
  frame: HTMLElement,
  card: HTMLElement,
) {
  if (landedAppshots.has(id)) return;
  landedAppshots.add(id);

  let isShown = false;
  const show = (hasLanded: boolean) => {
    if (isShown) return;
    isShown = true;
    clearTimeout(limit);
    card.style.visibility = '';
    if (!hasLanded) {
      card.animate([{ opacity: 0 }, {}], FADE);
      return;
    }
    // White light shows on dark ground only.
    const [ring, light] = ['rgb(0 0 0 / 55%), rgb(255 255 255 / 75%)', 'rgb(0 0 0 / 18%), rgb(255 255 255 / 35%)'];
    const glow = `0 0 0 1px light-dark(${ring}), 0 0 22px light-dark(${light})`;
    frame.animate([{ boxShadow: glow }, { boxShadow: '0 0 0 1px transparent, 0 0 22px transparent' }], GLOW);
    card.querySelector('.appshot-badge')?.animate([{ opacity: 0, scale: 0.6 }, {}], POP);
  };
  const limit = setTimeout(() => show(false), LONGEST_FLIGHT);

  if (flight === undefined || prefersReducedMotion()) {
    // The shell keeps the picture until it is told.
    if (flight !== undefined) desktop.appshots.land(flight).catch(() => undefined);
    show(false);
    return;
  }
  card.style.visibility = 'hidden';
  // The card has its place only after the frame that brought it.
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      const { x, y, width, height } = frame.getBoundingClientRect();
      // The user may have left the draft meanwhile.
      desktop.appshots.land(flight, frame.isConnected ? { x, y, width, height } : undefined).then(
        () => show(true),
        () => show(false),
      );
    }),
  );
}
