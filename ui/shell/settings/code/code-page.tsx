/*
 * Sets what new Code sessions start with and which tools they use. Permissions and shell are
 * settings of the Code host and pass through useCodeSettings. The model choice is kept by the
 * interface itself, so ModelRows stores it directly and asks the host only for the names to offer.
 * Computer use is added on Windows.
 */
import { type CodeHostSettings, type ModelProfile, PRIORITY_PROFILES } from '@varnok/desktop/shared/code-records';
import {
  type PermissionAction,
  type PermissionMode,
  permissionActions,
  permissionModes,
} from '@varnok/desktop/shared/session-records';
import { useEffect, useState } from 'react';
import { code } from '../../bridge';
import { RULE_CHOICES } from '../../lib/permission-profile';
import { isWindows } from '../../lib/platform';
import { effortLabel } from '../../models/efforts';
import { storedModelChoice, storeModelChoice } from '../../models/model-choice';
import { SegmentedChoice, SettingsAlert, SettingsGroup, SettingsRow, SettingsSelect, SettingsWait } from '../rows';
import { ComputerUseSettings } from './computer-use';
import { readModelNames } from './host-records';
import { useCodeSettings } from './use-code-settings';

const modeNames: Record<PermissionMode, string> = { ask: 'Ask first', yolo: 'Yolo', custom: 'Custom' };
/**
 * Order and completeness come from permissionModes; the names only label them.
 */
const modes = permissionModes.map((mode) => [mode, modeNames[mode]] as const);
const actionNames: Record<PermissionAction, string> = {
  edit: 'Edit files',
  shell: 'Run commands',
  external_directory: 'Outside the project',
};
const profiles = PRIORITY_PROFILES.map((profile) => [profile, effortLabel(profile)] as const);

interface SettingsProps {
  settings: CodeHostSettings;
  /**
   * Takes the changed top-level fields. Nested values such as permissions must be given whole.
   */
  save: (change: Partial<CodeHostSettings>) => unknown;
}

export function CodeSettings() {
  const { settings, error, save } = useCodeSettings();
  if (!settings) return <SettingsWait error={error}>Starting Varnok Code…</SettingsWait>;
  return (
    <>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      <SettingsGroup title="New sessions">
        <PermissionRows settings={settings} save={save} />
        <ModelRows />
      </SettingsGroup>
      <SettingsGroup title="Tools">
        <ShellRow settings={settings} save={save} />
        {isWindows() && <ComputerUseSettings />}
      </SettingsGroup>
    </>
  );
}

/**
 * Spreads the present permissions into each change. Setting Run commands to Deny therefore sends
 * the mode and the rules for edits and outside folders along with it; without them they would be
 * missing from what is written.
 */
function PermissionRows({ settings: { permissions }, save }: SettingsProps) {
  const { mode, custom } = permissions;
  return (
    <>
      <SettingsRow
        title="Permissions"
        text="What Code may do without asking. Custom sets edits, commands and folders outside the project separately."
      >
        <SettingsSelect
          options={modes}
          value={mode}
          label="Permissions"
          change={(next) => save({ permissions: { ...permissions, mode: next } })}
        />
      </SettingsRow>
      {mode === 'custom' &&
        permissionActions.map((action) => (
          <SettingsRow key={action} title={actionNames[action]} part>
            <SegmentedChoice
              options={RULE_CHOICES}
              value={custom[action]}
              label={actionNames[action]}
              change={(rule) => save({ permissions: { ...permissions, custom: { ...custom, [action]: rule } } })}
            />
          </SettingsRow>
        ))}
    </>
  );
}

/** The choice belongs to the interface: the workspace takes it for new sessions. */
function ModelRows() {
  const [choice, show] = useState(storedModelChoice);
  const models = useModelNames();
  // Stores and shows in one step, so the page can't differ from what the next session takes.
  const choose = (next: typeof choice) => {
    storeModelChoice(next);
    show(next);
  };
  const { kind } = choice;
  const chosen = kind === 'auto' ? 'auto' : choice.id;
  // Before the names arrive the list holds Auto and, for a fixed model, its bare id, so the
  // disabled select still shows the right choice.
  const options = [['auto', 'Auto'] as const, ...(models ?? [])];
  // A model that is gone stays chosen until the user picks another.
  if (!options.some(([id]) => id === chosen)) options.push([chosen, chosen]);
  return (
    <>
      <SettingsRow title="Model" text="Auto picks a model for each step. A fixed model is used for every step.">
        <SettingsSelect
          options={options}
          value={chosen}
          label="Model"
          disabled={!models}
          change={(id) => {
            // A fixed model has no priority to carry over, so going back to Auto starts at
            // balanced. Choosing Auto while on Auto keeps the priority.
            const profile = kind === 'auto' ? choice.profile : 'balanced';
            choose(id === 'auto' ? { kind: 'auto', profile } : { kind: 'manual', id });
          }}
        />
      </SettingsRow>
      {kind === 'auto' && (
        <SettingsRow
          title="Auto priority"
          text="Savings uses less of your weekly usage; Power picks the strongest models."
        >
          <SegmentedChoice
            options={profiles}
            value={choice.profile}
            label="Auto priority"
            change={(profile: ModelProfile) => choose({ kind: 'auto', profile })}
          />
        </SettingsRow>
      )}
    </>
  );
}

/** Nothing until the Code host has answered. */
function useModelNames() {
  const [models, setModels] = useState<ReturnType<typeof readModelNames>>();
  // Asks once per visit. The catch stands before then, so a failed call counts as an empty
  // catalogue: the select is enabled and offers Auto plus the model already chosen.
  useEffect(() => {
    // Keeps an answer that comes after the page was left from setting state.
    let mounted = true;
    void code
      .call('models.catalog')
      .catch(() => [])
      .then((answer) => mounted && setModels(readModelNames(answer)));
    return () => {
      mounted = false;
    };
  }, []);
  return models;
}

function ShellRow({ settings: { shell, shells }, save }: SettingsProps) {
  // Shells the host does not accept are left out. The path is the value and the name the label, so
  // two shells of the same name stay distinct. Default stands for null, both when shown and when
  // saved.
  const offered = shells.filter(({ acceptable }) => acceptable).map(({ path, name }) => [path, name] as const);
  return (
    <SettingsRow title="Shell" text="Used by the commands Code runs and by the terminal.">
      <SettingsSelect
        options={[['', 'Default'], ...offered]}
        value={shell ?? ''}
        label="Shell"
        change={(path) => save({ shell: path || null })}
      />
    </SettingsRow>
  );
}
