import {
  type PermissionProfile,
  type PermissionRule,
  permissionModes,
  permissionRules,
} from '@varnok/desktop/shared/session-records';
import { isRecord, oneOf } from '@varnok/desktop/shared/values';

const ruleNames: Record<PermissionRule, string> = { ask: 'Ask', allow: 'Allow', deny: 'Deny' };
/** The rules with their names, as one chooses among them. */
export const RULE_CHOICES = permissionRules.map((rule) => [rule, ruleNames[rule]] as const);

/** What agents may do without asking. What can't be read is asked about. */
export function readPermissions(value: unknown): PermissionProfile {
  const { mode, custom } = isRecord(value) ? value : {};
  const given = isRecord(custom) ? custom : {};
  const rule = (name: string): PermissionRule => oneOf(permissionRules, given[name]) ?? 'ask';
  return {
    mode: oneOf(permissionModes, mode) ?? 'ask',
    custom: { edit: rule('edit'), shell: rule('shell'), external_directory: rule('external_directory') },
  };
}
