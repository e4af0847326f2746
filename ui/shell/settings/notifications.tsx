/*
 * Draws the notification switches from a table, so that a new one needs a row there and no new
 * markup. A row's field picks the stored value to show and names the one value that a press sends
 * to change.
 */
import type { Preferences } from '@varnok/desktop/shared/preferences';
import { isWindows } from '../lib/platform';
import { SettingsAlert, SettingsGroup, SettingsRow, SettingsSwitch, SettingsWait } from './rows';
import { usePreferences } from './use-preferences';

/**
 * Taking the field from the type of the preferences makes a misspelt or removed one fail to
 * compile.
 */
type Row = readonly [field: keyof Preferences['notifications'], title: string, text: string];

/**
 * A function rather than a constant, so the platform is asked when the page renders and not while
 * the module loads.
 */
const groups = (): readonly (readonly [title: string, rows: readonly Row[]])[] => [
  [
    'Code',
    [
      ['finished', 'Task finished', 'When a session finishes its task.'],
      ['input', 'Needs your input', 'When Code asks for permission or asks you a question.'],
    ],
  ],
  ['Chat', [['chat', 'Response ready', 'When a reply finishes while you are elsewhere.']]],
  [
    'Delivery',
    [
      ['background', 'Only in the background', 'Stay quiet about Code or Chat while you are in it.'],
      ['sound', 'Sound', `Play the ${isWindows() ? 'Windows ' : ''}notification sound.`],
    ],
  ],
];

export function NotificationSettings() {
  const { prefs, error, change } = usePreferences();
  if (!prefs) return <SettingsWait error={error}>Loading settings…</SettingsWait>;
  const { notifications } = prefs.preferences;
  return (
    <>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      {groups().map(([group, rows]) => (
        <SettingsGroup key={group} title={group}>
          {rows.map(([field, title, text]) => (
            <SettingsRow key={field} title={title} text={text}>
              <SettingsSwitch
                on={notifications[field]}
                label={title}
                change={(on) => change({ notifications: { [field]: on } })}
              />
            </SettingsRow>
          ))}
        </SettingsGroup>
      ))}
    </>
  );
}
