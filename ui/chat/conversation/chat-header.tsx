/*
 * Shows the open chat's title and the actions that concern it as a whole: rename, delete, and
 * start, reset or keep a temporary chat. What is shown is derived from the chat store, and the
 * requests go through its history and temporary parts. A title being edited lives in the store as
 * newTitle, whereas the open deletion question is local state. Closing the form or the question
 * hands the focus back to the button that belongs to it.
 */
import { Icon } from '@varnok/shell/kit/icon';
import { useApplicationLayout } from '@varnok/shell/layout/layout-context';
import { useNewest } from '@varnok/shell/lib/newest';
import { useOutsidePress } from '@varnok/shell/lib/use-outside-press';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useChat, useChatState } from './chat';
import { mayAct } from './chat-state';
import { mayStart } from './temporary-chat';
import './chat-header.css';

/** What is open, and what can be done with it as a whole. */
export function ChatHeader() {
  const id = useChatState((state) => state.id);
  // The key mounts a new header for another chat, so a deletion question opened for one can't stay
  // open over the next. The title being edited is in the store and isn't reset by this.
  return <Header key={id} />;
}

function Header() {
  const { store, history } = useChat();
  const { id, title, temporary, isAsked, busy } = useChatState(
    useShallow(({ id, snapshot, loading, list, busy }) => {
      // Before it is read: whatever is in the list has a message, and isn't temporary.
      const row = loading ? list.find((one) => one.id === id) : undefined;
      // A new object at each call, which useShallow compares field by field; without that, each
      // store change would look like a new result. With no snapshot, a list row alone counts as
      // asked.
      return {
        id,
        title: (snapshot?.conversation ?? row)?.title ?? '',
        temporary: snapshot?.conversation.temporary ?? false,
        isAsked: snapshot?.messages.some(({ role }) => role === 'user') ?? row !== undefined,
        busy,
      };
    }),
  );
  // Undefined means no renaming; an empty string is a field the user has cleared.
  const isRenaming = useChatState(({ newTitle }) => newTitle !== undefined);
  const [isDeleting, setDeleting] = useState(false);
  const pencil = useRef<HTMLButtonElement>(null);
  const trash = useRef<HTMLButtonElement>(null);
  const bar = useRef<HTMLElement>(null);
  // The bar holds the trash button too, so pressing that isn't an outside press and its click can
  // close the question by itself.
  useOutsidePress(bar, isDeleting, () => setDeleting(false));
  const isSaved = id !== null && isAsked && !temporary;

  const stopRenaming = () => {
    store.setState({ newTitle: undefined });
    // The pencil stays in place beside the form, so it can take the focus at once.
    pencil.current?.focus();
  };
  const startRenaming = () => {
    // The pencil is only aria-disabled, which keeps its focus but lets clicks through, hence this
    // check.
    if (busy) return;
    // A second press leads back to the field and leaves what was typed there alone.
    if (isRenaming) document.getElementById(TITLE_FIELD)?.focus();
    else store.setState({ newTitle: title });
    setDeleting(false);
  };
  return (
    <header ref={bar} className="chat-header">
      {isRenaming && id ? (
        <RenameForm
          title={title}
          busy={busy}
          cancel={stopRenaming}
          save={async (name) => {
            // After a failed rename the form stays open with the typed title.
            if (await history.rename(id, name)) stopRenaming();
          }}
        />
      ) : (
        <h1 className="cut" data-tooltip={title} data-tooltip-overflow="">
          {temporary && isAsked ? 'Temporary chat' : isSaved && title ? title : 'Varnok Chat'}
        </h1>
      )}
      <TemporaryControls />
      {isSaved && (
        <>
          <button
            ref={pencil}
            type="button"
            className="icon-button"
            aria-label="Rename"
            data-tooltip="Rename"
            aria-disabled={busy}
            onClick={startRenaming}
          >
            <Icon name="pencil" />
          </button>
          <button
            ref={trash}
            type="button"
            className="icon-button"
            aria-label="Delete chat"
            data-tooltip="Delete chat"
            aria-expanded={isDeleting}
            disabled={busy}
            onClick={() => setDeleting(!isDeleting)}
          >
            <Icon name="trash-2" />
          </button>
        </>
      )}
      {isDeleting && id && (
        <DeleteQuestion
          busy={busy}
          remove={() => void history.remove(id)}
          keep={() => {
            setDeleting(false);
            // The focused button goes away with the question, so focus returns to the one that
            // opened it.
            trash.current?.focus();
          }}
        />
      )}
    </header>
  );
}

/**
 * Shared by the field and startRenaming, which finds the field by it from outside the form.
 */
const TITLE_FIELD = 'chat-title';

interface RenameFormProps {
  /** As it is. */
  title: string;
  busy: boolean;
  /**
   * Receives the trimmed title; closing the form is up to the caller.
   */
  save: (title: string) => Promise<void>;
  cancel: () => void;
}

/**
 * Edits the title held in the store, so the text outlasts the form being unmounted. While busy the
 * field is read-only rather than disabled and thus keeps the focus.
 */
function RenameForm({ title, busy, save, cancel }: RenameFormProps) {
  const { store } = useChat();
  const { visible } = useApplicationLayout();
  const text = useChatState(({ newTitle }) => newTitle) ?? '';
  const field = useRef<HTMLInputElement>(null);
  // An untouched title is selected whole, so typing replaces it; a changed one only gets the
  // focus. Going through the getter keeps the text out of the effect's dependencies, or each
  // keystroke could focus or select anew.
  const take = useNewest(() => (text === title ? field.current?.select() : field.current?.focus()));
  // Whoever was elsewhere meanwhile goes on writing.
  useEffect(() => {
    if (visible) take()();
  }, [visible, take]);
  const press = (event: KeyboardEvent) => {
    // During composition Escape belongs to the input method, and while busy the rename is already
    // on its way.
    if (event.key !== 'Escape' || event.nativeEvent.isComposing || busy) return;
    event.preventDefault();
    cancel();
  };
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        // Checked here as well as on the button: a title of spaces trims to nothing and isn't
        // sent, and " Tides " is saved as "Tides".
        if (text.trim() && !busy) void save(text.trim());
      }}
    >
      <input
        ref={field}
        id={TITLE_FIELD}
        className="field"
        aria-label="Chat title"
        value={text}
        maxLength={160}
        readOnly={busy}
        onChange={({ target }) => store.setState({ newTitle: target.value })}
        onKeyDown={press}
      />
      <button type="submit" className="button low" disabled={busy || !text.trim()}>
        Save
      </button>
      <button type="button" className="button low quiet" disabled={busy} onClick={cancel}>
        Cancel
      </button>
    </form>
  );
}

/**
 * Focus starts on the harmless answer, so Enter keeps the chat, and being inside the section it
 * lets Escape reach the handler there. The delete button is aria-disabled, not disabled, so it
 * holds the focus while the request runs and Escape still works if that fails.
 */
function DeleteQuestion({ busy, remove, keep }: { busy: boolean; remove: () => void; keep: () => void }) {
  const keeping = useRef<HTMLButtonElement>(null);
  useEffect(() => keeping.current?.focus(), []);
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- Escape says no, as in every question
    <section
      className="menu confirm"
      role="alertdialog"
      aria-label="Delete chat"
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        // A file beside the chat stays open.
        event.preventDefault();
        keep();
      }}
    >
      <p>
        <strong>Delete this chat and its images?</strong> This cannot be undone. Any running response will stop.
      </p>
      <div className="actions">
        <button ref={keeping} type="button" className="button low quiet" onClick={keep}>
          Keep chat
        </button>
        <button type="button" className="button low danger" aria-disabled={busy} onClick={remove}>
          Delete permanently
        </button>
      </div>
    </section>
  );
}

/** Whether the chat will be kept. */
function TemporaryControls() {
  const { temporary } = useChat();
  // An ended temporary chat doesn't count as open, so it can be neither saved nor reset from here.
  const state = useChatState(
    useShallow((all) => ({
      mayStart: mayStart(all),
      isOpen: !all.ended && all.snapshot?.conversation.temporary === true,
      isAsked: all.snapshot?.messages.some(({ role }) => role === 'user') ?? false,
      isFree: mayAct(all),
    })),
  );
  // Once a user message exists, saving takes the place of the toggle.
  if (state.isOpen && state.isAsked) {
    return (
      <button
        type="button"
        className="button low"
        data-tooltip="Save chat"
        disabled={!state.isFree}
        onClick={() => void temporary.keepTemporaryChat()}
      >
        <Icon name="save" size={14} />
        Save chat
      </button>
    );
  }
  // What remains is the toggle. Open and without a question, it shows as pressed and resets the
  // chat; not open but allowed to start, it begins a temporary one.
  if (!state.isOpen && !state.mayStart) return null;
  return (
    <button
      type="button"
      className="icon-button"
      aria-label="Temporary"
      data-tooltip="Temporary chat"
      aria-pressed={state.isOpen}
      disabled={!state.isFree}
      onClick={() => void (state.isOpen ? temporary.resetTemporaryChat() : temporary.startTemporaryChat())}
    >
      <Icon name="ghost" filled={state.isOpen} />
    </button>
  );
}
