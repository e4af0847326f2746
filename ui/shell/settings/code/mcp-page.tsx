/*
 * Finds the folder whose MCP servers are to be shown and hands it to `McpServers`. The host's two
 * project lists are joined on mount, and `currentFolder` picks from them. If there is no folder, a
 * row offers to open Code instead.
 */
import { isRecord } from '@varnok/desktop/shared/values';
import { useEffect, useState } from 'react';
import { code, failure } from '../../bridge';
import { persistent, storedKeys } from '../../lib/storage';
import { SettingsGroup, SettingsRow, SettingsWait } from '../rows';
import { McpServers } from './mcp-servers';

interface McpSettingsProps {
  /** Something typed would be lost. */
  dirty: (dirty: boolean) => void;
  showCode: () => void;
}

/** The servers of the folder the user works in. */
export function McpSettings({ dirty, showCode }: McpSettingsProps) {
  /** Null when no folder was ever opened. */
  const [folder, setFolder] = useState<string | null>();
  const [error, setError] = useState('');
  useEffect(() => {
    let mounted = true;
    // The known projects are an extra: if they can't be read the page goes on with the own ones. A
    // failure of `code.projects()` is shown as an error.
    Promise.all([code.projects(), code.knownProjects().catch(() => [])]).then(
      ([own, known]) => mounted && setFolder(currentFolder([...own, ...known])),
      (reason) => mounted && setError(failure(reason)),
    );
    // An answer that comes after the page was left must not set state.
    return () => {
      mounted = false;
    };
  }, []);

  // Undefined covers both waiting and failure, since an error leaves the folder unset.
  if (folder === undefined) return <SettingsWait error={error}>Loading MCP servers…</SettingsWait>;
  if (folder) return <McpServers folder={folder} dirty={dirty} />;
  return (
    <SettingsGroup>
      <SettingsRow title="Open a folder in Code" text="MCP servers are shared with the terminal.">
        <button type="button" className="button" onClick={showCode}>
          Open Code
        </button>
      </SettingsRow>
    </SettingsGroup>
  );
}

/**
 * The stored folder counts only while the host still lists it. With `['/a', '/b']`, a stored '/b'
 * gives '/b' and a stored '/c' gives '/a'; an empty list gives null.
 */
function currentFolder(folders: readonly string[]): string | null {
  const active = persistent.readJson(storedKeys.codeActive);
  const current = isRecord(active) ? active.folder : undefined;
  return folders.find((folder) => folder === current) ?? folders[0] ?? null;
}
