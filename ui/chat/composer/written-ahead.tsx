import { insertPlainText } from '@varnok/shell/composer/plain-text';
import { $getRoot, type LexicalEditor } from 'lexical';
import { type KeyboardEvent, useEffect, useRef, useState, useSyncExternalStore } from 'react';

interface WrittenAheadProps {
  editor: LexicalEditor;
  /** The editor is closed until a message has arrived. */
  isSending: boolean;
  /** Begins to watch whether the user stays in this conversation. */
  stay: () => () => boolean;
}

/**
 * Takes whatever is typed, pasted or composed for the next message while the last one is on its way, and has it follow
 * in the editor. A field of its own, because only in one do input methods and the clipboard work.
 */
export function WrittenAhead({ editor, isSending, stay }: WrittenAheadProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const isHere = useRef<() => boolean>(undefined);
  const isEditable = useSyncExternalStore(
    (changed) => editor.registerEditableListener(changed),
    () => editor.isEditable(),
  );
  // A word that is being put together is not torn apart.
  const [isComposing, setComposing] = useState(false);
  const [isOpen, setOpen] = useState(false);
  const isNeeded = isSending || (isOpen && (isComposing || !isEditable));
  if (isNeeded && !isOpen) setOpen(true);

  useEffect(() => {
    const element = field.current;
    if (!element || !isOpen) return;
    if (isNeeded) {
      isHere.current = stay();
      if (element.form?.contains(document.activeElement)) element.focus({ preventScroll: true });
      return;
    }
    // Not before the editor has the keyboard: no key falls between them.
    setOpen(false);
    const text = isHere.current?.() ? element.value : '';
    const hadFocus = document.activeElement === element;
    element.value = '';
    if (text === '' && !hadFocus) return;
    editor.update(
      () => {
        const end = $getRoot().selectEnd();
        if (text === '') return;
        // Of a message that was refused everything is still there.
        if ($getRoot().getTextContent() !== '') end.insertParagraph();
        insertPlainText(text);
      },
      { discrete: true },
    );
    const root = editor.getRootElement();
    if (!hadFocus || !root) return;
    // The page may be about to say so only now, and until then nothing could have the focus.
    root.contentEditable = 'true';
    root.focus({ preventScroll: true });
  }, [editor, isOpen, isNeeded, stay]);

  const keys = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing) event.preventDefault();
  };
  return (
    <textarea
      ref={field}
      className="written-ahead"
      aria-label="Follow-up"
      tabIndex={-1}
      hidden={!isOpen}
      onKeyDown={keys}
      onCompositionStart={() => setComposing(true)}
      onCompositionEnd={() => setComposing(false)}
    />
  );
}
