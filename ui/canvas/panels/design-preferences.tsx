import {
  type CanvasPreference,
  type CanvasPreferenceChange,
  type CanvasPreferences,
  canvasUri,
  hasCanvasContent,
  type PreferenceScope,
  parseCanvasUri,
} from '@varnok/canvas-core/interface';
import { desktop, failure, folderName } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { CanvasMark } from '@varnok/shell/kit/token-marks';
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useCanvas, useCanvasState } from '../state/canvas-state';
import './design-preferences.css';

const NOTHING_TYPED = { personal: '', project: '' };

/** The lists of the shell, asked for again whenever somebody changes them; only the newest answer counts. */
function useSavedPreferences(folder: string) {
  const [saved, setSaved] = useState<CanvasPreferences>();
  const [error, setError] = useState('');
  const newest = useRef(0);
  const load = useCallback(async () => {
    newest.current += 1;
    const request = newest.current;
    try {
      const lists = await desktop.canvas.preferences(folder);
      if (request !== newest.current) return;
      setSaved(lists);
      setError('');
    } catch (reason) {
      if (request === newest.current) setError(failure(reason));
    }
  }, [folder]);
  useEffect(() => {
    void load();
    const stop = desktop.canvas.onPreferencesChanged(() => void load());
    return () => {
      newest.current = -1;
      stop();
    };
  }, [load]);
  /** Answers whether it was taken. */
  const change = async (wanted: CanvasPreferenceChange): Promise<boolean> => {
    try {
      const lists = await desktop.canvas.changePreference(folder, wanted);
      // What is still being loaded is older.
      newest.current += 1;
      setSaved(lists);
      setError('');
      return true;
    } catch (reason) {
      setError(failure(reason));
      return false;
    }
  };
  return { saved, error, load, change, clearError: () => setError('') };
}

/** Short texts that agents keep to when they draw: for all projects, or for this one. */
export function DesignPreferences({ folder }: { folder: string }) {
  const { store, live } = useCanvas();
  const { saved, error, load, change, clearError } = useSavedPreferences(folder);
  const [scope, setScope] = useState<PreferenceScope>('personal');
  const [typed, setTyped] = useState(NOTHING_TYPED);
  const [edited, setEdited] = useState<{ entry: CanvasPreference; text: string }>();
  const [link, setLink] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const dialog = useRef<HTMLDialogElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  // It gives the focus back only while it is in the page. After a press the keys are the canvas's again.
  useLayoutEffect(() => {
    const opened = dialog.current;
    const isByKeys = document.activeElement?.matches(':focus-visible');
    opened?.showModal();
    return () => {
      opened?.close();
      if (!isByKeys) live.focusStage();
    };
  }, [live]);

  const text = edited ? edited.text : typed[scope];
  const close = () => store.setState({ preferencesOpen: false });
  const send = async (wanted: CanvasPreferenceChange) => {
    setBusy(true);
    const isTaken = await change(wanted);
    setBusy(false);
    if (!isTaken) return;
    setEdited(undefined);
    if (wanted.action !== 'add') return;
    setTyped((last) => ({ ...last, [scope]: '' }));
    if (scope === 'project') setLink(undefined);
  };
  const submit = () => {
    if (!text.trim() || isBusy || !saved) return;
    if (edited) void send({ action: 'update', scope, previous: edited.entry, text });
    else void send({ action: 'add', scope, text, ...(scope === 'project' && link && { reference: link }) });
  };
  const edit = (entry: CanvasPreference) => {
    clearError();
    setEdited({ entry, text: entry.text });
    field.current?.focus();
  };
  const write = (next: string) => {
    if (edited) setEdited({ ...edited, text: next });
    else setTyped({ ...typed, [scope]: next });
  };

  return (
    <dialog
      ref={dialog}
      className="dialog cv-preferences"
      aria-label="Design preferences"
      onCancel={(event) => {
        event.preventDefault();
        close();
      }}
      onKeyDown={(event) => event.stopPropagation()}
    >
      <header>
        <h2>Design preferences</h2>
        <button type="button" className="icon-button" aria-label="Close design preferences" onClick={close}>
          <Icon name="x" />
        </button>
      </header>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        <div className="segments low cv-pref-scopes">
          {(['personal', 'project'] as const).map((one) => (
            <button
              key={one}
              type="button"
              aria-pressed={scope === one}
              disabled={isBusy || edited !== undefined}
              onClick={() => setScope(one)}
            >
              {one === 'personal' ? 'Personal' : 'This project'}
            </button>
          ))}
        </div>
        <p>
          {scope === 'personal'
            ? 'Applies across your Canvas projects on this device.'
            : `Only for ${folderName(folder)}. These choices take priority over personal preferences.`}
        </p>
        <textarea
          ref={field}
          className="field"
          rows={3}
          aria-label="Design preference"
          placeholder="What should Canvas remember?"
          value={text}
          disabled={!saved || isBusy}
          onChange={(event) => write(event.currentTarget.value)}
        />
        {error && (
          <div className="cv-pref-error" role="alert">
            <Icon name="triangle-alert" size={14} />
            <span>{error}</span>
            {!saved && (
              <button type="button" className="button low" onClick={() => void load()}>
                Try again
              </button>
            )}
          </div>
        )}
        {!error && saved?.warning && (
          <div className="cv-pref-error" role="status">
            <Icon name="triangle-alert" size={14} />
            <span>{saved.warning}</span>
          </div>
        )}
        <footer>
          {scope === 'project' && !edited && <LinkChoice link={link} setLink={setLink} isBusy={isBusy} />}
          {edited && (
            <button
              type="button"
              className="button low"
              disabled={isBusy}
              onClick={() => {
                clearError();
                setEdited(undefined);
              }}
            >
              Cancel
            </button>
          )}
          <button type="submit" className="button low primary cv-pref-save" disabled={!saved || !text.trim() || isBusy}>
            {edited ? 'Save changes' : 'Save preference'}
          </button>
        </footer>
      </form>
      {!saved && !error && (
        <p className="cv-pref-loading" role="status">
          Loading preferences…
        </p>
      )}
      {saved && saved[scope].length > 0 && (
        <SavedPreferences
          entries={saved[scope]}
          isLocked={isBusy || edited !== undefined}
          edit={edit}
          remove={(entry) => void send({ action: 'remove', scope, previous: entry })}
        />
      )}
    </dialog>
  );
}

interface LinkChoiceProps {
  readonly link: string | undefined;
  readonly setLink: (link: string | undefined) => void;
  readonly isBusy: boolean;
}

/** Ties a preference to the design that shows what it means, as it is now. */
function LinkChoice({ link, setLink, isBusy }: LinkChoiceProps) {
  const doc = useCanvasState((state) => state.doc);
  const selection = useCanvasState((state) => state.selection);
  if (!doc || !hasCanvasContent(doc)) return null;
  const [page] = doc.pages;
  const name = ['Link current page', 'Link selected layer'][selection.length] ?? 'Link selected layers';
  const pin = () =>
    canvasUri({ canvasId: doc.id, pageId: page?.id, layerIds: [...selection], sentRevision: doc.revision });
  return (
    <label>
      <input
        type="checkbox"
        checked={link !== undefined}
        disabled={isBusy}
        onChange={(event) => setLink(event.currentTarget.checked ? pin() : undefined)}
      />
      {name}
    </label>
  );
}

interface SavedProps {
  readonly entries: readonly CanvasPreference[];
  readonly isLocked: boolean;
  readonly edit: (entry: CanvasPreference) => void;
  readonly remove: (entry: CanvasPreference) => void;
}

function SavedPreferences({ entries, isLocked, edit, remove }: SavedProps) {
  return (
    <section>
      <h3>Saved preferences</h3>
      <ul>
        {entries.map((entry) => (
          <li key={entry.id}>
            {entry.text}
            <PreferenceSource entry={entry} />
            <span>
              <button type="button" className="chip" disabled={isLocked} onClick={() => edit(entry)}>
                Edit
              </button>
              <button type="button" className="chip" disabled={isLocked} onClick={() => remove(entry)}>
                Remove
              </button>
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** The design that an entry speaks of, if it is linked to one. */
function PreferenceSource({ entry: { reference, sourceName } }: { entry: CanvasPreference }) {
  const source = reference === undefined ? undefined : parseCanvasUri(reference);
  if (!source) return null;
  return (
    <small>
      <CanvasMark />
      {sourceName ?? (source.layerIds.length > 0 ? 'Linked selection' : 'Linked page')}
    </small>
  );
}
