import type { PermissionProfile, PermissionRule } from '@varnok/desktop/shared/session-records';
import { isRecord, oneOf } from '@varnok/desktop/shared/values';

const modes = ['ask', 'yolo', 'custom'] as const;
const rules = ['ask', 'allow', 'deny'] as const;

/** What agents may do without asking. What can't be read is asked about. */
export function readPermissions(value: unknown): PermissionProfile {
  const { mode, custom } = isRecord(value) ? value : {};
  const given = isRecord(custom) ? custom : {};
  const rule = (name: string): PermissionRule => oneOf(rules, given[name]) ?? 'ask';
  return {
    mode: oneOf(modes, mode) ?? 'ask',
    custom: { edit: rule('edit'), shell: rule('shell'), external_directory: rule('external_directory') },
  };
}
