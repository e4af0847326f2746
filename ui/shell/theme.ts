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
