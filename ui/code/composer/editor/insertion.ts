import { createLine, ensureSelection, insertPlainText } from '@varnok/shell/composer/plain-text';
import {
  $createParagraphNode,
  $createTextNode,
  $getEditor,
  $getRoot,
  $getSelection,
  $isLineBreakNode,
  $isParagraphNode,
  $isRangeSelection,
  $isTextNode,
} from 'lexical';
import { cleanBlock } from '../../message/composer-tokens';
import { type ComposerValue, type TokenBlock, valueToSegments } from '../../message/composer-value';
import { type ComposerBlockNode, createBlockNode } from './block-node';
import { currentEditorValue, leadingGoalNode, readComposerValue, selectionOffsets, selectTextRange } from './selection';
import type { ComposerTrigger } from './trigger';

/* Everything here runs inside an update of the editor. */

/**
 * Each line is a paragraph: between a line break and a token the browser knows no
 * place for the caret, and a key press costs the layout of one line only.
 */
export function setEditorValue(value: ComposerValue) {
  let paragraph = $createParagraphNode();
  const paragraphs = [paragraph];
  for (const segment of valueToSegments(value)) {
    if (segment.kind === 'block') {
      paragraph.append(createBlockNode(segment.block));
      continue;
    }
    const [first = '', ...rest] = segment.text.split('\n');
    if (first !== '') paragraph.append($createTextNode(first));
    for (const line of rest) {
      paragraph = createLine(line);
      paragraphs.push(paragraph);
    }
  }
  $getRoot()
    .clear()
    .append(...paragraphs);
}

/** Makes a change in place of what called a pop-up. Whoever has written on since stays behind those words. */
export function replaceQuery({ text, at }: ComposerTrigger, change: () => void) {
  const read = readComposerValue();
  const caret = selectionOffsets(read);
  const from = at ?? caret.start - text.length - 1;
  const to = from + text.length + 1;
  const hasMovedOn = caret.start > to || caret.end < from;
  // An input method would lose the word that it is in.
  if (hasMovedOn && $getEditor().isComposing()) return;
  selectTextRange(from, to);
  const selection = $getSelection();
  if ($isRangeSelection(selection)) selection.removeText();
  change();
  if (!hasMovedOn) return;
  const growth = caret.start > to ? currentEditorValue().text.length - read.value.text.length : 0;
  selectTextRange(caret.start + growth, caret.end + growth);
}

export function insertBlockAt(wanted: TokenBlock) {
  const block = cleanBlock(wanted);
  if (!block || (block.kind === 'app' && mentionsApp(block.app.id))) return;
  if (block.kind === 'goal') insertGoal(block);
  else insertAtCaret(createBlockNode(block));
}

function mentionsApp(id: string): boolean {
  return currentEditorValue().blocks.some((block) => block.kind === 'app' && block.app.id === id);
}

function insertGoal(block: TokenBlock) {
  const paragraph = $getRoot().getFirstChild();
  if (leadingGoalNode() || !$isParagraphNode(paragraph)) return;
  const node = createBlockNode(block);
  const first = paragraph.getFirstChild();
  if (first) first.insertBefore(node);
  else paragraph.append(node);
  placeCaretAfterBlock(node);
}

function insertAtCaret(node: ComposerBlockNode) {
  const selection = ensureSelection();
  if (!selection) return;
  selection.insertNodes([node]);
  const before = node.getPreviousSibling();
  if (before && !$isLineBreakNode(before) && !/\s$/.test(before.getTextContent())) {
    node.insertBefore($createTextNode(' '));
  }
  placeCaretAfterBlock(node);
}

/** A token is always followed by a blank, and writing goes on behind it. */
function placeCaretAfterBlock(node: ComposerBlockNode) {
  const next = node.getNextSibling();
  if ($isTextNode(next) && /^\s/.test(next.getTextContent())) {
    next.select(1, 1);
    return;
  }
  const blank = $createTextNode(' ');
  node.insertAfter(blank);
  blank.select(1, 1);
}

export function insertComposerValue(value: ComposerValue) {
  ensureSelection()?.removeText();
  let goal: TokenBlock | undefined;
  let afterBlock = false;
  for (const segment of valueToSegments(value)) {
    if (segment.kind === 'text') {
      // The token before it already brought a blank.
      insertPlainText(afterBlock ? segment.text.replace(/^[^\S\n]/, '') : segment.text);
      afterBlock = false;
    } else if (segment.block.kind === 'goal') {
      goal = segment.block;
      afterBlock = true;
    } else {
      insertBlockAt(segment.block);
      afterBlock = true;
    }
  }
  if (!goal) return;
  const read = readComposerValue();
  const { end } = selectionOffsets(read);
  insertBlockAt(goal);
  selectTextRange(end + currentEditorValue().text.length - read.value.text.length);
}

/** Text from elsewhere, such as a reference, set apart from the words around it. */
export function insertSpacedText(text: string) {
  const read = readComposerValue();
  const { start, end } = selectionOffsets(read);
  const before = /\S$/.test(read.value.text.slice(0, start)) ? ' ' : '';
  const after = /^\S/.test(read.value.text.slice(end)) ? ' ' : '';
  insertPlainText(before + text + after);
}
