import type { Desktop } from '../application-host';
import type { Session } from '../chromium/devtools-pipe';
import { signal } from '../signal';

type Theme = Parameters<Desktop['setTheme']>[0];

export interface SystemTheme extends Pick<Desktop, 'dark' | 'onThemeChange' | 'setTheme'> {
  /** The colours that the page has now, by the system's choice or the user's. */
  report(dark: boolean): void;
  /** A page that has just begun follows the user's choice too. */
  apply(page: Session): void;
}

export function systemTheme(): SystemTheme {
  const changed = signal();
  let theme: Theme = 'system';
  let systemDark = false;
  let dark = false;
  let page: Session | undefined;

  function update(): void {
    const next = theme === 'system' ? systemDark : theme === 'dark';
    if (next === dark) return;
    dark = next;
    changed.emit();
  }
  function apply(next: Session): void {
    page = next;
    const features = [{ name: 'prefers-color-scheme', value: theme === 'system' ? '' : theme }];
    page.send('Emulation.setEmulatedMedia', { features }).catch(() => undefined);
  }
  return {
    get dark() {
      return dark;
    },
    onThemeChange: changed.on,
    report(next) {
      // Otherwise the page only repeats the user's choice, and perhaps the one before.
      if (theme === 'system') systemDark = next;
      update();
    },
    apply,
    setTheme(next) {
      theme = next;
      if (page) apply(page);
      update();
    },
  };
}
