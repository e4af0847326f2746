import { useLayoutEffect } from 'react';
import { prefersReducedMotion } from '../lib/use-reduced-motion';

/** The mark of the splash. The sign-in page takes over this very element, so that it never jumps. */
export const splashMark = document.querySelector<SVGElement>('#desktop-startup svg');

/** The page may be used from now on. Answers the splash while it is still there. */
export function openPage(): HTMLElement | null {
  document.getElementById('root')?.removeAttribute('inert');
  // The frame that shows it, for measurements of the start.
  requestAnimationFrame(() => performance.mark('varnok:open'));
  return document.getElementById('desktop-startup');
}

/** Takes the splash away from what has come up behind it. */
export function SplashFade() {
  useLayoutEffect(() => {
    const splash = openPage();
    if (!splash) return;
    splash.ariaHidden = 'true';
    splash.style.pointerEvents = 'none';
    if (prefersReducedMotion()) return splash.remove();
    const fade = splash.animate({ opacity: [1, 0] }, { duration: 140, fill: 'forwards' });
    fade.onfinish = () => splash.remove();
    fade.oncancel = () => splash.remove();
  }, []);
  return null;
}
