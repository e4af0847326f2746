import type { Theme } from '@varnok/desktop/shared/preferences';
import { useEffect, useState } from 'react';
import { persistent, storedKeys } from './lib/storage';
import { onWindowEvent, sendWindowEvent } from './lib/window-events';

export type { Theme } from '@varnok/desktop/shared/preferences';

export function storedTheme(): Theme {
  const theme = persistent.read(storedKeys.theme);
  return theme === 'light' || theme === 'dark' ? theme : 'system';
}

/** Runs the listener after every choice of a theme, in this window or another. */
export function onThemeChange(listener: () => void) {
  const stop = onWindowEvent('varnok-theme', listener);
  window.addEventListener('storage', listener);
  return () => {
    stop();
    window.removeEventListener('storage', listener);
  };
}

/** Controls fade between their colours. At a change of theme, also the device's, they would be unreadable meanwhile. */
export function skipFadesBetweenThemes(): void {
  const fades = () => document.getAnimations().filter((animation) => animation instanceof CSSTransition);
  const skip = () =>
    // Before the new theme is first painted.
    requestAnimationFrame(() => {
      // The end of one begins that of what lies in it and inherits the colour.
      for (let running = fades(); running.length > 0; running = fades()) for (const fade of running) fade.finish();
    });
  onThemeChange(skip);
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', skip);
}

/** The chosen theme and its setter. The root element carries the choice, so that styles follow. */
export function useTheme(): [Theme, (theme: Theme) => void] {
  const [theme, show] = useState<Theme>(storedTheme);
  useEffect(() => {
    const read = () => {
      const stored = storedTheme();
      document.documentElement.dataset.varnokTheme = stored;
      show(stored);
    };
    read();
    return onThemeChange(read);
  }, []);
  const choose = (next: Theme) => {
    persistent.write(storedKeys.theme, next);
    show(next);
    sendWindowEvent('varnok-theme');
  };
  return [theme, choose];
}
