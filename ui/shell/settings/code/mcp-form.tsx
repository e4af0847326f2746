/*
 * Holds the form for adding or editing one MCP server, along with the conversions between a server
 * entry and what the form shows. `newServer` starts with guided fields and `editServer` with JSON.
 * Either way `entryOf` makes the JSON text that is handed to `submit`. Nothing is parsed or sent
 * here; the parent does both, and learns through `dirty` whether typed text would be lost.
 */
import type { McpServerEntry } from '@varnok/desktop/shared/code-records';
import { type FormEvent, useEffect, useState } from 'react';
import { SegmentedChoice } from '../rows';

export interface McpFormValues {
  name: string;
  /** Settings and tool rules as JSON; the guided fields make it when the form is sent. */
  entry: string;
  /**
   * True when an existing server is edited. The name field is then hidden, so the name stays as it
   * was.
   */
  replacing: boolean;
  /**
   * While this is set the guided fields are shown and `entry` is ignored. `address` holds the URL
   * of a remote server, or the command lines of a local one.
   */
  guided?: { type: McpServerEntry['config']['type']; address: string };
}

export const newServer: McpFormValues = {
  name: '',
  entry: '',
  replacing: false,
  guided: { type: 'remote', address: '' },
};

const pretty = (value: unknown) => JSON.stringify(value, null, 2);

/**
 * Only config and policy are editable. Status, failure and the like are the host's reports and
 * don't belong in what is saved.
 */
export const editServer = ({ name, config, policy }: McpServerEntry): McpFormValues => ({
  name,
  entry: pretty({ config, policy }),
  replacing: true,
});

/** What is saved: the typed JSON, or the JSON of the guided fields. */
export function entryOf({ entry, guided }: Pick<McpFormValues, 'entry' | 'guided'>): string {
  // Typed JSON passes through unparsed, so it may still be malformed here; `save` in McpServers
  // parses it before the request.
  if (!guided) return entry;
  const { type } = guided;
  const address = guided.address.trim();
  if (type === 'remote') return pretty({ config: { type, url: address } });
  // One argument per line, so an argument may contain spaces without quotes.
  // 'npx\r\n-y\r\n\r\npkg' gives `['npx', '-y', 'pkg']`: empty lines are dropped and both kinds of
  // line break work.
  return pretty({ config: { type, command: address.split(/\r?\n/).filter((line) => line !== '') } });
}

const types = [
  ['remote', 'Remote'],
  ['local', 'Local'],
] as const;

interface McpFormProps {
  first: McpFormValues;
  busy: boolean;
  dirty: (dirty: boolean) => void;
  submit: (name: string, entry: string) => unknown;
  cancel: () => void;
}

/**
 * `first` fills the state on mount only. To show another server the parent has to give the form
 * another key.
 */
export function McpForm({ first, busy, dirty, submit, cancel }: McpFormProps) {
  const [values, setValues] = useState(first);
  const { name, entry, replacing, guided } = values;
  // Builds on the values of this render, so a handler must put everything it changes into one
  // call; a second call would undo the first.
  const set = (change: Partial<McpFormValues>) => setValues({ ...values, ...change });
  // In guided mode a chosen type alone is no change, as no text would be lost. In JSON mode the
  // text is compared with what `first` would have produced: pressing "Edit JSON" on an untouched
  // new form gives the same JSON with an empty url, so it still counts as unchanged.
  const changed = name !== first.name || (guided ? guided.address !== '' : entry !== entryOf(first));
  useEffect(() => dirty(changed), [dirty, changed]);
  // Closing the form, by saving or cancelling, withdraws the mark.
  useEffect(() => () => dirty(false), [dirty]);
  const title = replacing ? `Edit ${name}` : 'Add server';
  const send = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault();
    submit(name, entryOf(values));
  };
  return (
    <form className="card mcp-form" aria-label={title} onSubmit={send}>
      <h2>{title}</h2>
      {!replacing && (
        <label>
          Name
          <input
            className="field"
            autoFocus
            required
            pattern="[a-z][a-z0-9\-]{0,47}"
            data-format="Use lower-case letters, digits and hyphens, beginning with a letter; at most 48."
            placeholder="github"
            autoComplete="off"
            spellCheck={false}
            value={name}
            onChange={(event) => set({ name: event.target.value.toLowerCase() })}
          />
        </label>
      )}
      {guided && (
        <div>
          Type
          <SegmentedChoice
            options={types}
            value={guided.type}
            label="Server type"
            // An address is no command, but a second press of the same type takes nothing away.
            change={(type) => type !== guided.type && set({ guided: { type, address: '' } })}
          />
        </div>
      )}
      {guided?.type === 'remote' && (
        <label>
          URL
          <input
            className="field"
            required
            placeholder="https://…"
            autoComplete="off"
            spellCheck={false}
            value={guided.address}
            onChange={(event) => set({ guided: { ...guided, address: event.target.value } })}
          />
        </label>
      )}
      {guided?.type === 'local' && (
        <label>
          Command and arguments (one per line)
          <textarea
            className="field mcp-code"
            rows={3}
            required
            spellCheck={false}
            value={guided.address}
            onChange={(event) => set({ guided: { ...guided, address: event.target.value } })}
          />
        </label>
      )}
      {!guided && (
        <label>
          Connection and tool rules (JSON)
          <textarea
            className="field mcp-code"
            rows={7}
            required
            autoFocus
            spellCheck={false}
            value={entry}
            onChange={(event) => set({ entry: event.target.value })}
          />
        </label>
      )}
      <div className="actions">
        {guided && (
          <button
            type="button"
            className="button quiet"
            onClick={() => set({ entry: entryOf(values), guided: undefined })}
          >
            Edit JSON
          </button>
        )}
        <button type="button" className="button" onClick={cancel}>
          Cancel
        </button>
        <button type="submit" className="button primary" disabled={busy}>
          {replacing ? 'Save' : 'Add server'}
        </button>
      </div>
    </form>
  );
}
