import type { PermissionAction, PermissionProfile, PermissionRule } from '@varnok/desktop/shared/session-records';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { stepFocus } from '@varnok/shell/lib/step-focus';
import type { KeyboardEvent } from 'react';
import './permissions-menu.css';

interface PermissionMode {
  mode: PermissionProfile['mode'];
  title: string;
  description: string;
  icon: IconName;
}

export const PERMISSION_MODES: readonly PermissionMode[] = [
  { mode: 'ask', title: 'Ask', description: 'Approve edits, commands and outside access', icon: 'shield' },
  { mode: 'yolo', title: 'Yolo', description: 'Run everything without asking', icon: 'shield-off' },
  { mode: 'custom', title: 'Custom', description: 'Choose for each kind of action', icon: 'sliders-horizontal' },
];

const ACTIONS: readonly (readonly [PermissionAction, string])[] = [
  ['edit', 'Edit files'],
  ['shell', 'Run commands'],
  ['external_directory', 'Outside this folder'],
];
const RULES: readonly (readonly [PermissionRule, string])[] = [
  ['ask', 'Ask'],
  ['allow', 'Allow'],
  ['deny', 'Deny'],
];

interface PermissionsMenuProps {
  permissions: PermissionProfile;
  /** Takes the whole record with the change in it. */
  change: (permissions: PermissionProfile) => void;
  close: () => void;
}

export function PermissionsMenu({ permissions, change, close }: PermissionsMenuProps) {
  const { mode, custom } = permissions;
  /** Rows one by one; of each choice only the chosen rule. */
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
      close();
    } else if (stepFocus([...event.currentTarget.querySelectorAll<HTMLElement>('[data-stop]')], event.key)) {
      event.preventDefault();
    }
  };
  return (
    <div className="popover permissions" role="dialog" aria-label="Permissions" onKeyDown={onKeyDown}>
      {PERMISSION_MODES.map((row) => (
        <button
          key={row.mode}
          type="button"
          className="row tall"
          aria-pressed={row.mode === mode}
          autoFocus={row.mode === mode}
          data-stop=""
          onClick={() => change({ ...permissions, mode: row.mode })}
        >
          <Icon name={row.icon} />
          <span className="cut">
            <strong>{row.title}</strong>
            <small>{row.description}</small>
          </span>
          {row.mode === mode && <Icon name="check" />}
        </button>
      ))}
      {mode === 'custom' && (
        <div className="permission-rules">
          {ACTIONS.map(([action, label]) => (
            <div key={action} className="permission-rule">
              {label}
              <RuleChoice
                label={label}
                rule={custom[action]}
                choose={(rule) => change({ ...permissions, custom: { ...custom, [action]: rule } })}
              />
            </div>
          ))}
        </div>
      )}
    </div>
  );
}

interface RuleChoiceProps {
  label: string;
  rule: PermissionRule;
  choose: (rule: PermissionRule) => void;
}

function RuleChoice({ label, rule, choose }: RuleChoiceProps) {
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'ArrowRight' && event.key !== 'ArrowLeft') return;
    event.preventDefault();
    const at = RULES.findIndex(([value]) => value === rule) + (event.key === 'ArrowRight' ? 1 : RULES.length - 1);
    const next = RULES[at % RULES.length];
    if (!next) return;
    choose(next[0]);
    event.currentTarget.querySelector<HTMLElement>(`[data-rule="${next[0]}"]`)?.focus();
  };
  return (
    <div className="segments low" role="radiogroup" aria-label={label} onKeyDown={onKeyDown}>
      {RULES.map(([value, text]) => (
        <button
          key={value}
          type="button"
          role="radio"
          aria-checked={value === rule}
          tabIndex={value === rule ? 0 : -1}
          data-rule={value}
          data-stop={value === rule ? '' : undefined}
          onClick={() => choose(value)}
        >
          {text}
        </button>
      ))}
    </div>
  );
}
