/*
 * Switches automatic compaction and undo checkpoints on or off. Values come from useCodeSettings,
 * and each switch hands save only its own field, so one change does not carry the other along.
 * Until settings have arrived, the wait takes the place of the page and shows an error if there is
 * one.
 */
import { SettingsAlert, SettingsGroup, SettingsRow, SettingsSwitch, SettingsWait } from '../rows';
import { useCodeSettings } from './use-code-settings';

export function AdvancedSettings() {
  const { settings, error, save } = useCodeSettings();
  if (!settings) return <SettingsWait error={error}>Starting Varnok Code…</SettingsWait>;
  const { compaction, snapshots } = settings;
  return (
    <>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      <SettingsGroup title="Sessions">
        <SettingsRow
          title="Automatic compaction"
          text="Summarize a long session when its context fills up, so it can keep going."
        >
          <SettingsSwitch on={compaction} label="Automatic compaction" change={(on) => save({ compaction: on })} />
        </SettingsRow>
        <SettingsRow
          title="Undo checkpoints"
          text="Save files before Code changes them. Undo, Edit from here and Fork need them."
        >
          <SettingsSwitch on={snapshots} label="Undo checkpoints" change={(on) => save({ snapshots: on })} />
        </SettingsRow>
      </SettingsGroup>
    </>
  );
}
