import {
  type PermissionAction,
  type PermissionMode,
  type PermissionProfile,
  type PermissionRule,
  permissionActions,
  permissionModes,
} from '@varnok/desktop/shared/session-records';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { RULE_CHOICES } from '@varnok/shell/lib/permission-profile';
import { stepFocus } from '@varnok/shell/lib/step-focus';
import type { KeyboardEvent } from 'react';
import './permissions-menu.css';

interface ShownMode {
  title: string;
  description: string;
  icon: IconName;
}

export const PERMISSION_MODES: Record<PermissionMode, ShownMode> = {
  ask: { title: 'Ask', description: 'Approve edits, commands and outside access', icon: 'shield' },
  yolo: { title: 'Yolo', description: 'Run everything without asking', icon: 'shield-off' },
  custom: { title: 'Custom', description: 'Choose for each kind of action', icon: 'sliders-horizontal' },
};

const ACTION_NAMES: Record<PermissionAction, string> = {
  edit: 'Edit files',
  shell: 'Run commands',
  external_directory: 'Outside this folder',
};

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
      {permissionModes.map((each) => {
        const { title, description, icon } = PERMISSION_MODES[each];
        return (
          <button
            key={each}
            type="button"
            className="row tall"
            aria-pressed={each === mode}
            autoFocus={each === mode}
            data-stop=""
            onClick={() => change({ ...permissions, mode: each })}
          >
            <Icon name={icon} />
            <span className="cut">
              <strong>{title}</strong>
              <small>{description}</small>
            </span>
            {each === mode && <Icon name="check" />}
          </button>
        );
      })}
      {mode === 'custom' && (
        <div className="permission-rules">
          {permissionActions.map((action) => (
            <div key={action} className="permission-rule">
              {ACTION_NAMES[action]}
              <RuleChoice
                label={ACTION_NAMES[action]}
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
    const at =
      RULE_CHOICES.findIndex(([value]) => value === rule) + (event.key === 'ArrowRight' ? 1 : RULE_CHOICES.length - 1);
    const next = RULE_CHOICES[at % RULE_CHOICES.length];
    if (!next) return;
    choose(next[0]);
    event.currentTarget.querySelector<HTMLElement>(`[data-rule="${next[0]}"]`)?.focus();
  };
  return (
    <div className="segments low" role="radiogroup" aria-label={label} onKeyDown={onKeyDown}>
      {RULE_CHOICES.map(([value, text]) => (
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
