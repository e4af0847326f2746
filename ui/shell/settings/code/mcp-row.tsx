/*
 * Draws one server in the list, either as a row with state, switch and options menu or as the
 * question whether to remove it. The row changes nothing itself: requests go to the parent through
 * `call`, and the parent also holds `removing`. Menu and context menu share the same items.
 */
import type { McpServerEntry } from '@varnok/desktop/shared/code-records';
import { useEffect, useRef } from 'react';
import { Icon } from '../../kit/icon';
import {
  contextMenuHandler,
  type MenuContent,
  type MenuItem,
  toggleAnchoredMenu,
  useMenuOpen,
} from '../../menu/menu-store';
import { SettingsSwitch } from '../rows';
import { editServer, type McpFormValues } from './mcp-form';

/**
 * Statuses not listed here, such as 'connected' or the empty string, carry no warning, and the row
 * shows the server's address or command instead.
 */
const warnings = new Map([
  ['failed', 'Could not connect'],
  ['pending', 'Connecting…'],
  ['needs_auth', 'Sign in required'],
  ['needs_client_registration', 'Sign in required'],
]);

/** Requests about one server. */
export type McpRequest = `mcp.${'toggle' | 'retry' | 'remove' | 'logout' | 'signIn'}`;

interface McpServerRowProps {
  server: McpServerEntry;
  /** A change is under way. */
  busy: boolean;
  /** The user is asked whether the server shall go. */
  removing: boolean;
  setRemoving: (removing: boolean) => void;
  /** Nothing while something else is being written. */
  edit: ((values: McpFormValues) => void) | undefined;
  call: (method: McpRequest) => void;
}

export function McpServerRow(props: McpServerRowProps) {
  const { server, busy, removing, setRemoving, call } = props;
  const { name, config, status, missingVariable } = server;
  // The switch also shows off when a variable is missing, though the server is enabled. Pressing
  // it then must send 'mcp.retry', as 'mcp.toggle' is for changing the enabled state.
  const enabled = !config.disabled;
  // Ties the menu to its button: the same string goes to `useMenuOpen`, `data-menu-owner` and
  // `toggleAnchoredMenu`, and has to match in all three.
  const owner = `connection:${name}`;
  const menuOpen = useMenuOpen(owner);
  const options = useRef<HTMLButtonElement>(null);
  // Whether the question was showing at the last run of the effect. It starts false, so a freshly
  // mounted row doesn't grab the focus.
  const asked = useRef(false);
  useEffect(() => {
    // The button that was answered has gone.
    if (!removing && asked.current) options.current?.focus();
    // Must come after the test above. Set earlier, it would already be false when the question
    // closes, and the focus would never return to the options button.
    asked.current = removing;
  }, [removing]);
  // The hooks stand above this return because React needs them to run in the same order on each
  // render.
  if (removing) {
    return (
      <li className="setting">
        <div>
          <strong>Remove {name}?</strong>
          <div className="setting-text">Its connection settings and tool rules are deleted.</div>
        </div>
        <span className="settings-controls">
          <button type="button" className="button" autoFocus onClick={() => setRemoving(false)}>
            Keep
          </button>
          <button type="button" className="button danger" disabled={busy} onClick={() => call('mcp.remove')}>
            Remove
          </button>
        </span>
      </li>
    );
  }
  // A function, so the options button builds the items at the press, from the props of the latest
  // render.
  const menu = (): MenuContent => ({ label: name, header: <strong>{name}</strong>, items: menuItems(props) });
  return (
    <li className="setting mcp-row" onContextMenu={contextMenuHandler(menu)}>
      <Icon name={config.type === 'local' ? 'terminal' : 'globe'} />
      <div>
        <strong className="cut">{name}</strong>
        <ServerState server={server} />
      </div>
      <span className="settings-controls">
        {enabled && status.startsWith('needs') && (
          <button type="button" className="button low" disabled={busy} onClick={() => call('mcp.signIn')}>
            Sign in
          </button>
        )}
        <SettingsSwitch
          on={enabled && !missingVariable}
          label={`Enable ${name}`}
          disabled={busy}
          change={() => call(enabled && missingVariable ? 'mcp.retry' : 'mcp.toggle')}
        />
        <button
          ref={options}
          type="button"
          className="icon-button"
          aria-label={`${name} options`}
          aria-haspopup="menu"
          aria-expanded={menuOpen}
          data-menu-owner={owner}
          data-tooltip="Options"
          onClick={(event) => toggleAnchoredMenu(event.currentTarget, owner, menu())}
        >
          <Icon name="ellipsis" />
        </button>
      </span>
    </li>
  );
}

/** What keeps the server from working, else where it is. */
function ServerState({ server: { config, status, failure, missingVariable } }: { server: McpServerEntry }) {
  // A disabled server shows no warning, whatever status it still carries. A missing variable is
  // likewise named only if the status has a warning.
  const warning = config.disabled ? undefined : warnings.get(status);
  if (!warning) {
    // For reading only: `['npx', '-y', 'my dir']` shows as "npx -y my dir", where the borders
    // between arguments are gone.
    const place = config.type === 'local' ? <code>{config.command.join(' ')}</code> : config.url;
    return <div className="setting-text cut">{place}</div>;
  }
  return (
    <div className="setting-text mcp-warning">
      {missingVariable ? (
        <>
          Set <code>{missingVariable}</code> to turn it on
        </>
      ) : (
        [warning, failure].filter(Boolean).join('. ')
      )}
    </div>
  );
}

/**
 * "Remove" merely opens the question; the request is sent from its answer. The items don't look at
 * `busy`, since `act` in McpServers ignores a request while another runs.
 */
function menuItems({ server, setRemoving, edit, call }: McpServerRowProps): MenuItem[] {
  const { config, oauth } = server;
  const icon = (name: Parameters<typeof Icon>[0]['name']) => <Icon name={name} size={14} />;
  const items: (MenuItem | false)[] = [
    !config.disabled && { label: 'Reconnect', icon: icon('refresh-cw'), run: () => call('mcp.retry') },
    { label: config.disabled ? 'Enable' : 'Disable', icon: icon('plug'), run: () => call('mcp.toggle') },
    { label: 'Edit JSON', icon: icon('pencil'), disabled: !edit, run: () => edit?.(editServer(server)) },
    oauth === true && { label: 'Sign out', icon: icon('user-round'), run: () => call('mcp.logout') },
    { label: 'Remove', icon: icon('trash'), danger: true, run: () => setRemoving(true) },
  ];
  // Items that don't apply were put in as false, which keeps the order readable in one list; they
  // are taken out here.
  return items.filter((item) => item !== false);
}
