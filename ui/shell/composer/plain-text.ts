import {
  $createParagraphNode,
  $createTextNode,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  type ParagraphNode,
  type RangeSelection,
} from 'lexical';

/* Everything here runs inside an update of an editor, in which each line is a paragraph. */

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
