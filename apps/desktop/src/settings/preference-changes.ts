import type { Preferences } from '../shared/preferences';
import type { Settings } from './settings-file';

export interface PreferenceEffects {
  /** Sets the appshot hotkey anew. */
  applyAppshots(): void;
  stopComputer(): void;
}

/** Saves a change of the preferences and has it take effect at once. */
export function changePreferences(
  change: unknown,
  settings: Pick<Settings, 'preferences' | 'setPreferences'>,
  effects: PreferenceEffects,
): Promise<Preferences> {
  const before = settings.preferences();
  const saved = settings.setPreferences(change);
  const after = settings.preferences();
  if (JSON.stringify(after.appshots) !== JSON.stringify(before.appshots)) effects.applyAppshots();
  if (before.computerAuto && !after.computerAuto) effects.stopComputer();
  return saved;
}
