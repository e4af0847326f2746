/*
 * Reads the stored always-allow rules on mount, groups them by folder and lets the user remove one
 * at a time. Until a read succeeds, the wait row takes the place of the page and carries the
 * error; after that, a failed removal shows above the list. A rule leaves the local list only once
 * the host has answered, and the list isn't read again.
 */
import type { AlwaysAllowRule } from '@varnok/desktop/shared/code-records';
import { PERMISSION_KINDS } from '@varnok/desktop/shared/permission-kinds';
import { useEffect, useState } from 'react';
import { code, failure, folderName } from '../../bridge';
import { Icon } from '../../kit/icon';
import { SettingsAlert, SettingsGroup, SettingsRow, SettingsWait } from '../rows';
import { readAlwaysAllowRules } from './host-records';

export function SavedPermissions() {
  // Undefined means not loaded yet, while an empty array means that nothing is allowed; the two
  // render differently.
  const [rules, setRules] = useState<AlwaysAllowRule[]>();
  const [error, setError] = useState('');
  useEffect(() => {
    let mounted = true;
    code.call('permissions.saved').then(
      (answer) => mounted && setRules(readAlwaysAllowRules(answer)),
      (reason) => mounted && setError(failure(reason)),
    );
    return () => {
      mounted = false;
    };
  }, []);
  if (!rules) return <SettingsWait error={error}>Loading permissions…</SettingsWait>;

  const forget = async (id: string) => {
    setError('');
    try {
      await code.call('permissions.forget', { id });
      // Filters the list as it is by then, not as it was at the click, so two removals under way
      // don't bring back each other's rule.
      setRules((shown) => shown?.filter((rule) => rule.id !== id));
    } catch (reason) {
      setError(failure(reason));
    }
  };
  return (
    <>
      <p className="lead">Actions you allowed with Always allow. Code does them without asking in that project.</p>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      {rules.length === 0 && (
        <SettingsGroup>
          <SettingsRow
            title="Nothing allowed yet"
            text="When Code asks for permission, Always allow adds the action here."
          />
        </SettingsGroup>
      )}
      {byFolder(rules).map(([directory, group]) => (
        <SettingsGroup key={directory} title={directory === null ? 'Other projects' : folderName(directory)}>
          {group.map(({ id, action, resource }) => (
            <SettingsRow key={id} title={PERMISSION_KINDS.get(action) ?? action} text={<code>{resource}</code>}>
              <button
                type="button"
                className="icon-button"
                aria-label={`Remove ${resource}`}
                data-tooltip="Remove"
                onClick={() => void forget(id)}
              >
                <Icon name="trash" size={15} />
              </button>
            </SettingsRow>
          ))}
        </SettingsGroup>
      ))}
    </>
  );
}

/** Folders in the order of their first rule. */
function byFolder(rules: readonly AlwaysAllowRule[]): [directory: string | null, rules: AlwaysAllowRule[]][] {
  // A Map keeps the place of a key that is set again: rules for a, b, a give a with two rules,
  // then b. Null works as a key too, so the rules without a folder share one group.
  const folders = new Map<string | null, AlwaysAllowRule[]>();
  for (const rule of rules) folders.set(rule.directory, [...(folders.get(rule.directory) ?? []), rule]);
  return [...folders];
}
