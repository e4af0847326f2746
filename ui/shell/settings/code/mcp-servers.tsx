/*
 * Manages the MCP servers of one folder: the list, the add or edit form, the question before
 * removal and the sign-in panel. Requests that change a server run through `act`, which lets one
 * through at a time and then loads the list again, so the rows show what the host reports and not
 * a guess. The list is also reloaded when the window gets the focus and while a server is
 * connecting. Sign-ins arrive as host events, and their panel goes once the list says the server
 * is connected.
 */
import type { McpServerEntry, McpSignIn } from '@varnok/desktop/shared/code-records';
import { useCallback, useEffect, useRef, useState } from 'react';
import { code, failure, folderName } from '../../bridge';
import { Icon } from '../../kit/icon';
import { Skeleton } from '../../kit/loading';
import { useNewestAnswer } from '../../lib/newest-answer';
import { useFocusAfter } from '../../lib/use-focus-after';
import { SettingsAlert, SettingsGroup } from '../rows';
import { readMcpServers, readMcpSignIn } from './host-records';
import { McpForm, type McpFormValues, newServer } from './mcp-form';
import { type McpRequest, McpServerRow } from './mcp-row';
import { McpSignInPanel } from './mcp-sign-in';
import './mcp-servers.css';

/** How long a server that still connects is left alone. */
const CONNECTING_MS = 2000;

interface McpServersProps {
  folder: string;
  dirty: (dirty: boolean) => void;
}

/** Adds, switches, repairs and removes the servers that give agents of a folder more tools. */
export function McpServers(props: McpServersProps) {
  // The key mounts everything anew for another folder, so no list, form, question or sign-in of
  // the former one remains.
  return <Servers key={props.folder} {...props} />;
}

function Servers({ folder, dirty }: McpServersProps) {
  const { servers, error, busy, setError, act } = useMcpServers(folder);
  /** Null once it was closed: then the button that opens it takes the focus. */
  const [form, setForm] = useState<McpFormValues | null>();
  const [isChanged, setChanged] = useState(false);
  // Kept stable because the effects in McpForm depend on it. A new function on each render would
  // run their cleanup and report false, then true, over and over.
  const noteChange = useCallback(
    (changed: boolean) => {
      setChanged(changed);
      dirty(changed);
    },
    [dirty],
  );
  const [removing, setRemoving] = useState<string>();
  const [signIn, closeSignIn] = useSignIn(folder, servers);

  const save = (name: string, entry: string) =>
    act(async () => {
      // The result isn't needed. Malformed text throws here, so `act` shows the error, nothing is
      // sent and the form stays open with what was typed.
      JSON.parse(entry);
      await code.call('mcp.save', { directory: folder, name, entry, replacing: form?.replacing ?? false });
      // Reached only after a successful save. The form unmounts and its cleanup resets
      // `isChanged`, which makes "Edit JSON" available again in the rows.
      setForm(null);
    });
  const call = (method: McpRequest, name: string) =>
    act(async () => {
      await code.call(method, { directory: folder, name });
      // A failed removal leaves the question open, so it can be tried again or declined.
      if (method === 'mcp.remove') setRemoving(undefined);
    });
  return (
    <>
      <div className="mcp-lead">
        <p className="lead">Servers you add by hand to give Varnok Code more tools. Shared with the terminal.</p>
        {!form && (
          <button type="button" className="button" autoFocus={form === null} onClick={() => setForm(newServer)}>
            <Icon name="plus" />
            Add server
          </button>
        )}
      </div>
      {error && <SettingsAlert>{error}</SettingsAlert>}
      {signIn && <McpSignInPanel key={signIn.name} signIn={signIn} close={closeSignIn} />}
      {form && (
        <McpForm
          key={form.replacing ? form.name : ''}
          first={form}
          busy={busy}
          dirty={noteChange}
          submit={save}
          cancel={() => {
            setForm(null);
            // The message may be about the save that was just given up.
            setError('');
          }}
        />
      )}
      <SettingsGroup title={folderName(folder)}>
        {servers?.length ? (
          <ul className="mcp-list">
            {servers.map((server) => (
              <McpServerRow
                key={server.name}
                server={server}
                busy={busy}
                removing={removing === server.name}
                setRemoving={(on) => setRemoving(on ? server.name : undefined)}
                // The form of another server would take the place of what is typed.
                edit={isChanged ? undefined : setForm}
                call={(method) => void call(method, server.name)}
              />
            ))}
          </ul>
        ) : servers ? (
          !error && <p className="setting-text">No servers yet.</p>
        ) : (
          <Skeleton label="Loading MCP servers" rows={2} />
        )}
      </SettingsGroup>
    </>
  );
}

/** The list as the Code host has it, and one change at a time. */
function useMcpServers(folder: string) {
  const [servers, setServers] = useState<McpServerEntry[]>();
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  // Needed beside `busy`: state changes only with the next render, so two quick presses would both
  // read false, while the ref changes at once.
  const running = useRef(false);
  useFocusAfter(busy);
  const begin = useNewestAnswer();

  const load = useCallback(async () => {
    // Loads can overlap, as the focus, the timer and `act` each start one. An older answer that
    // comes late must not replace a newer one.
    const isNewest = begin();
    try {
      const answer = readMcpServers(await code.call('mcp.list', { directory: folder }));
      if (isNewest()) setServers(answer);
    } catch (reason) {
      if (!isNewest()) return;
      // An empty list ends the loading skeleton, where undefined would keep it. It also stops the
      // polling below until something else loads the list.
      setServers([]);
      setError(failure(reason));
    }
  }, [folder, begin]);

  useEffect(() => {
    void load();
    // The user comes back from signing in.
    const back = () => void load();
    window.addEventListener('focus', back);
    return () => window.removeEventListener('focus', back);
  }, [load]);

  // A disabled server is not waited for, even if its status is still 'pending'.
  const connecting = servers?.some(({ status, config }) => status === 'pending' && !config.disabled);
  useEffect(() => {
    if (!connecting) return;
    const timer = setTimeout(() => void load(), CONNECTING_MS);
    // `servers` is a dependency on purpose. Each answer is a new array, so the timer starts again
    // after each one; with `connecting` alone, which stays true, there would be a single reload.
    return () => clearTimeout(timer);
  }, [connecting, servers, load]);

  const act = async (work: () => Promise<unknown>) => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setError('');
    try {
      await work();
    } catch (reason) {
      setError(failure(reason));
    }
    // Runs after a failure too, as the host's state may have changed all the same. `load` catches
    // its own errors, so the two resets below are reached, and it doesn't clear `error`, so the
    // message from `work` stays visible.
    await load();
    running.current = false;
    setBusy(false);
  };
  return { servers, error, busy, setError, act };
}

/** The sign-in that waits for the user, until the server is connected or the panel closed. */
function useSignIn(folder: string, servers: readonly McpServerEntry[] | undefined) {
  const [signIn, setSignIn] = useState<McpSignIn>();
  useEffect(
    () =>
      code.onEvent((name, data) => {
        const asked = name === 'mcp.signIn' ? readMcpSignIn(data) : undefined;
        // An event without a directory is taken to concern this folder as well; one that names
        // another folder is ignored.
        if (!asked || (asked.directory !== undefined && asked.directory !== folder)) return;
        // The address comes from the server. Only the browser may open it, never this page.
        if (/^https?:\/\//i.test(asked.url)) window.open(asked.url, '_blank', 'noopener');
        setSignIn(asked);
      }),
    [folder],
  );
  // Worked out from the list rather than stored, so the panel disappears with the same answer that
  // reports 'connected'. Without a sign-in no name matches and the result is undefined.
  const done = servers?.some(({ name, status }) => name === signIn?.name && status === 'connected');
  return [done ? undefined : signIn, () => setSignIn(undefined)] as const;
}
