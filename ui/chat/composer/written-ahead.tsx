import { insertPlainText } from '@varnok/shell/composer/plain-text';
import { $getRoot, $setSelection, type LexicalEditor } from 'lexical';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';

interface WrittenAheadProps {
  editor: LexicalEditor;
  /** The editor is closed until a message has arrived. */
  isSending: boolean;
  readOnly: boolean;
  writtenAhead: string;
  writeAhead: (text: string) => void;
}

/**
 * Takes whatever is typed, pasted or composed for the next message while the last one is on its way, and has it follow
 * in the editor. A field of its own, because only in one do input methods and the clipboard work.
 */
export function WrittenAhead({ editor, isSending, readOnly, writtenAhead, writeAhead }: WrittenAheadProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  // A word that is being put together is not torn apart.
  const [isComposing, setComposing] = useState(false);
  const [isOpen, setOpen] = useState(false);
  const hasText = writtenAhead !== '';
  const isNeeded = isSending || isComposing || (hasText && readOnly);
  if (isNeeded && !isOpen) setOpen(true);

  useEffect(() => {
    const element = field.current;
    if (!element || !(isOpen || hasText)) return;
    if (isNeeded) {
      if (element.form?.contains(document.activeElement)) element.focus({ preventScroll: true });
      return;
    }
    // Not before the editor has the keyboard: no key falls between them.
    setOpen(false);
    const text = element.value;
    const hadFocus = document.activeElement === element;
    writeAhead('');
    // A chat that is over, or not read yet, takes no text.
    if (text === '' && (!hadFocus || readOnly)) return;
    // Editor and page are about to be told so, and until then no caret could stand there.
    editor.setEditable(true);
    const root = editor.getRootElement();
    if (root) root.contentEditable = 'true';
    editor.update(
      () => {
        const end = $getRoot().selectEnd();
        // Of a message that was refused everything is still there.
        if (text !== '' && $getRoot().getTextContent() !== '') end.insertParagraph();
        if (text !== '') insertPlainText(text);
        // Else whoever writes elsewhere by now would go on here.
        if (!hadFocus) $setSelection(null);
      },
      { discrete: true },
    );
    if (hadFocus) root?.focus({ preventScroll: true });
  }, [editor, isOpen, isNeeded, hasText, readOnly, writeAhead]);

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
      data-written={hasText ? '' : undefined}
      value={writtenAhead}
      onChange={({ target }) => writeAhead(target.value)}
      onKeyDown={keys}
      onCompositionStart={() => setComposing(true)}
      onCompositionEnd={() => setComposing(false)}
    />
  );
}
