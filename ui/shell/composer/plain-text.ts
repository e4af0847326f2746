import {
  $createParagraphNode,
  $createTextNode,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  BEFORE_INPUT_COMMAND,
  COMMAND_PRIORITY_HIGH,
  INSERT_LINE_BREAK_COMMAND,
  type LexicalEditor,
  mergeRegister,
  type ParagraphNode,
  type RangeSelection,
} from 'lexical';

/* For editors in which each line is a paragraph. What reads or writes runs inside an update. */

/** The range selection, put at the end of the text when there is none. */
export function ensureSelection(): RangeSelection | undefined {
  const selection = $getSelection();
  if ($isRangeSelection(selection)) return selection;
  const end = $getRoot().selectEnd();
  return $isRangeSelection(end) ? end : undefined;
}

export function createLine(text: string): ParagraphNode {
  const paragraph = $createParagraphNode();
  return text === '' ? paragraph : paragraph.append($createTextNode(text));
}

/**
 * For a text that is replaced while the keyboard is elsewhere: the page's caret outlasts
 * the text it stood in, and would wait before the new one.
 */
export function dropCaret(root: HTMLElement | null) {
  const selection = getSelection();
  if (root?.contains(selection?.anchorNode ?? null)) selection?.removeAllRanges();
}

/** Line feeds only, as the value holds them. */
export function insertPlainText(text: string) {
  const selection = ensureSelection();
  const [first = '', ...rest] = text.replace(/\r\n?/g, '\n').split('\n');
  if (first === '') selection?.removeText();
  else selection?.insertText(first);
  const last = rest.pop();
  if (!selection || last === undefined) return;
  const behind = selection.insertParagraph();
  for (const line of rest) behind?.insertBefore(createLine(line));
  if (last !== '') selection.insertText(last);
}

/** Each line is a paragraph, however it comes into the text. */
export function keepLinesApart(editor: LexicalEditor) {
  return mergeRegister(
    editor.registerCommand(
      INSERT_LINE_BREAK_COMMAND,
      () => {
        const selection = $getSelection();
        if (!$isRangeSelection(selection)) return false;
        selection.insertParagraph();
        return true;
      },
      COMMAND_PRIORITY_HIGH,
    ),
    // Voice typing and dropped texts may bring several lines at once; each is a paragraph here.
    editor.registerCommand(
      BEFORE_INPUT_COMMAND,
      (event) => {
        const text = event.data ?? event.dataTransfer?.getData('text/plain') ?? '';
        if (event.isComposing || text === '\n' || !/[\r\n]/.test(text)) return false;
        event.preventDefault();
        const selection = $getSelection();
        const [place] = event.getTargetRanges();
        if (place && $isRangeSelection(selection)) selection.applyDOMRange(place);
        insertPlainText(text);
        return true;
      },
      COMMAND_PRIORITY_HIGH,
    ),
  );
}
