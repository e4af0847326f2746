import type { PermissionProfile, SessionMode } from '@varnok/desktop/shared/session-records';
import { Icon } from '@varnok/shell/kit/icon';
import type { ReactNode, Ref } from 'react';
import { PERMISSION_MODES } from './permissions-menu';

interface ComposerBarProps {
  mode: SessionMode;
  switchMode: () => void;
  permissions: PermissionProfile | undefined;
  /** Set while the session's permissions are not in step: "pending", or any other text when they can't be read. */
  permissionSync: string | undefined;
  permissionsButton: Ref<HTMLButtonElement>;
  permissionsOpen: boolean;
  togglePermissions: () => void;
  /** The model picker. */
  children: ReactNode;
}

/** Below the text: how the agent works, what it may do, which model it uses. */
export function ComposerBar(props: ComposerBarProps) {
  const { mode, switchMode, permissions, permissionSync, permissionsOpen, togglePermissions, children } = props;
  const isBuild = mode === 'build';
  return (
    <div className="composer-bar">
      <button
        type="button"
        className="chip"
        aria-label={`Mode: ${isBuild ? 'Build' : 'Plan'}`}
        data-tooltip={`Switch to ${isBuild ? 'Plan' : 'Build'}`}
        data-tooltip-shortcut="Shift+Tab"
        onClick={switchMode}
      >
        {isBuild ? 'Build' : 'Plan'}
      </button>
      {permissions && (
        <button
          ref={props.permissionsButton}
          type="button"
          className="chip"
          aria-expanded={permissionsOpen}
          aria-haspopup="dialog"
          data-tooltip={syncTooltip(permissionSync)}
          disabled={!!permissionSync}
          onClick={togglePermissions}
        >
          <Icon name={permissions.mode === 'yolo' && !permissionSync ? 'shield-off' : 'shield'} size={14} />
          {permissionText(permissions, permissionSync)}
        </button>
      )}
      <span className="composer-space" />
      {children}
    </div>
  );
}

function permissionText({ mode }: PermissionProfile, sync: string | undefined): string | undefined {
  if (sync) return sync === 'pending' ? 'Permissions pending' : 'Permissions unavailable';
  return PERMISSION_MODES[mode].title;
}

function syncTooltip(sync: string | undefined): string | undefined {
  if (!sync) return undefined;
  return sync === 'pending'
    ? 'Permission changes will apply after this task finishes.'
    : 'Reopen the session to check its permissions.';
}
