/*
 * Renders the general settings page from what usePreferences holds and sends each choice back
 * through it. Ordinary preferences go through change as a partial object, while opening on startup
 * has a bridge call of its own and goes through apply. In development that switch is disabled and
 * shows off, whatever is stored.
 */
import type { Preferences } from '@varnok/desktop/shared/preferences';
import { desktop } from '../bridge';
import { isWindows } from '../lib/platform';
import {
  SettingsAlert,
  SettingsGroup,
  SettingsRow,
  SettingsSelect,
  SettingsSwitch,
  SettingsWait,
  ThemeRow,
} from './rows';
import { usePreferences } from './use-preferences';

/**
 * The order here is the order in the menu. The type ties the values to those startIn can take.
 */
const products: readonly (readonly [Preferences['startIn'], string])[] = [
  ['last', 'Last used'],
  ['chat', 'Chat'],
  ['create', 'Create'],
  ['code', 'Code'],
];

export function GeneralSettings() {
  const { prefs, error, change, apply } = usePreferences();
  // The page has nothing to show before the first read, so a failed read appears here in place of
  // the page; later errors appear above the groups.
  if (!prefs) return <SettingsWait error={error}>Loading settings…</SettingsWait>;
  const { preferences, openAtLogin, development } = prefs;
  const setOpenAtLogin = (open: boolean) =>
    apply(async () => {
      // Awaited before the new value is returned: if the call is rejected, the return isn't
      // reached and apply gets no value to show.
      await desktop.prefs.setOpenAtLogin(open);
      return { openAtLogin: open };
    });
  return (
    <>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      <SettingsGroup title="Appearance">
        <ThemeRow />
      </SettingsGroup>
      <SettingsGroup title="Startup">
        <SettingsRow
          title="Open on startup"
          text={
            development
              ? 'Available in an installed Varnok.'
              : `Start Varnok when you sign in to ${isWindows() ? 'Windows' : 'your computer'}.`
          }
        >
          <SettingsSwitch
            on={openAtLogin && !development}
            label="Open on startup"
            change={setOpenAtLogin}
            disabled={development}
          />
        </SettingsRow>
        <SettingsRow title="Start in" text="What Varnok shows when it opens.">
          <SettingsSelect
            options={products}
            value={preferences.startIn}
            label="Start in"
            change={(startIn) => change({ startIn })}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="Closing">
        <SettingsRow title="Confirm before closing" text="Ask before closing Varnok if it would interrupt a Code task.">
          <SettingsSwitch
            on={preferences.confirmClose}
            label="Confirm before closing"
            change={(confirmClose) => change({ confirmClose })}
          />
        </SettingsRow>
      </SettingsGroup>
    </>
  );
}
