/*
 * Shows a switch for the `computerAuto` preference and, below it, one row per entry of
 * `computerApps` with a button that takes the entry off. Values come from `usePreferences` and
 * changes go back through its `change`, so the component keeps no state of its own. Until
 * preferences have arrived a delayed loading text stands where the switch would be, and an error
 * takes the place of both the description and that text.
 */
import { Icon } from '../../kit/icon';
import { DelayedStatus } from '../../kit/loading';
import { SettingsRow, SettingsSwitch } from '../rows';
import { usePreferences } from '../use-preferences';

/** Whether agents may ask for other applications, and which ones the user always allows. */
export function ComputerUseSettings() {
  const { prefs, error, change } = usePreferences();
  // Absent members read as off and as an empty list, so the rows need no check. The switch still
  // tests `prefs`, since "off" before loading would look like a stored choice.
  const { computerAuto = false, computerApps = [] } = prefs?.preferences ?? {};
  return (
    <>
      <SettingsRow
        title="Use Computer when needed"
        text={
          error ? (
            <span role="alert">{error}</span>
          ) : (
            'Let Code ask to use Windows apps during a task. You approve each app, for the task or always.'
          )
        }
      >
        {prefs ? (
          <SettingsSwitch
            on={computerAuto}
            label="Use Computer when needed"
            change={(on) => change({ computerAuto: on })}
          />
        ) : (
          !error && <DelayedStatus className="setting-text">Loading…</DelayedStatus>
        )}
      </SettingsRow>
      {computerApps.map(({ id, name }) => (
        <SettingsRow
          key={id}
          title={<span className="cut">{name}</span>}
          text={id.startsWith('launch:') ? 'Open without asking' : 'Use without asking'}
        >
          <button
            type="button"
            className="icon-button"
            aria-label={`Remove ${name}`}
            data-tooltip="Remove"
            onClick={() => void change({ computerApps: computerApps.filter((app) => app.id !== id) })}
          >
            <Icon name="trash" size={15} />
          </button>
        </SettingsRow>
      ))}
    </>
  );
}
