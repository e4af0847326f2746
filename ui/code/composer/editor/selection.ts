import {
  $createRangeSelection,
  $getRoot,
  $getSelection,
  $isElementNode,
  $isLineBreakNode,
  $isParagraphNode,
  $isRangeSelection,
  $isTextNode,
  $setSelection,
  type ElementNode,
  type LexicalEditor,
  type LexicalNode,
  type PointType,
  type RangeSelection,
} from 'lexical';
import type { ComposerBlock, ComposerValue } from '../../message/composer-value';
import { type ComposerBlockNode, isBlockNode } from './block-node';

/*
 * Offsets into the composer's text and places in the editor's tree, both ways.
 * Everything here runs inside a read or an update of the editor.
 */

/** One child of a paragraph and the text it stands for; the last of each paragraph closes it and has no node. */
interface Piece {
  paragraph: ElementNode;
  index: number;
  node: LexicalNode | undefined;
  start: number;
  text: string;
}

export function readComposerValue(): { value: ComposerValue; pieces: Piece[] } {
  const pieces: Piece[] = [];
  const blocks: ComposerBlock[] = [];
  let text = '';
  $getRoot()
    .getChildren()
    .filter($isElementNode)
    .forEach((paragraph, line) => {
      if (line > 0) text += '\n';
      let index = 0;
      for (let node = paragraph.getFirstChild(); node; node = node.getNextSibling()) {
        const start = text.length;
        const part = textOf(node);
        text += part;
        if (isBlockNode(node)) blocks.push({ ...node.block, start, end: text.length });
        pieces.push({ paragraph, index, node, start, text: part });
        index += 1;
      }
      pieces.push({ paragraph, index, node: undefined, start: text.length, text: '' });
    });
  return { value: { text, blocks }, pieces };
}

function textOf(node: LexicalNode): string {
  if ($isLineBreakNode(node)) return '\n';
  return isBlockNode(node) || $isTextNode(node) ? node.getTextContent() : '';
}

export function currentEditorValue(): ComposerValue {
  return readComposerValue().value;
}

/** The selected range; the end of the text when nothing is selected. */
export function selectionOffsets({ value, pieces } = readComposerValue()): { start: number; end: number } {
  const { length } = value.text;
  const selection = $getSelection();
  if (!$isRangeSelection(selection)) return { start: length, end: length };
  const anchor = pointOffset(selection.anchor, pieces, length);
  const focus = pointOffset(selection.focus, pieces, length);
  return { start: Math.min(anchor, focus), end: Math.max(anchor, focus) };
}

function pointOffset(point: PointType, pieces: readonly Piece[], length: number): number {
  if (point.key === 'root') return point.offset === 0 ? 0 : length;
  const piece = pieces.find(({ paragraph, index, node }) =>
    paragraph.is(point.getNode()) ? index === point.offset : node?.getKey() === point.key,
  );
  if (!piece) return length;
  if (piece.paragraph.is(point.getNode())) return piece.start;
  if ($isTextNode(piece.node)) return piece.start + Math.min(point.offset, piece.text.length);
  return piece.start + (point.offset > 0 ? piece.text.length : 0);
}

export function selectTextRange(start: number, end = start) {
  const { pieces } = readComposerValue();
  const selection = $createRangeSelection();
  setPoint(selection.anchor, pieces, start);
  setPoint(selection.focus, pieces, end);
  $setSelection(selection);
}

function setPoint(point: PointType, pieces: readonly Piece[], offset: number) {
  const at = Math.max(0, offset);
  const piece = pieces.find(({ start, text }) => start + text.length >= at) ?? pieces.at(-1);
  if (!piece) return;
  if ($isTextNode(piece.node)) point.set(piece.node.getKey(), at - piece.start, 'text');
  else point.set(piece.paragraph.getKey(), piece.index + (piece.node && at > piece.start ? 1 : 0), 'element');
}

/**
 * The last selection of each editor. A pop-up that takes the focus may leave the
 * editor without one, and what is chosen there still belongs at the caret.
 */
export const lastEditorSelection = new WeakMap<LexicalEditor, RangeSelection>();

export function restoreSelection(editor: LexicalEditor) {
  if ($isRangeSelection($getSelection())) return;
  const saved = lastEditorSelection.get(editor)?.clone();
  if (saved && stillThere(saved.anchor) && stillThere(saved.focus)) $setSelection(saved);
  else $getRoot().selectEnd();
}

function stillThere(point: PointType): boolean {
  try {
    return point.getNode().isAttached();
  } catch {
    return false;
  }
}

export function leadingGoalNode(): ComposerBlockNode | undefined {
  const paragraph = $getRoot().getFirstChild();
  const first = $isParagraphNode(paragraph) ? paragraph.getFirstChild() : undefined;
  return isBlockNode(first) && first.block.kind === 'goal' ? first : undefined;
}

/** Between a text and a token there are two places for one caret; only the one in the text shows it reliably. */
export function keepCaretOutOfBlock(selection: RangeSelection) {
  const { anchor } = selection;
  if (!selection.isCollapsed() || anchor.type !== 'element') return;
  const paragraph = anchor.getNode();
  if (!$isElementNode(paragraph) || !isBlockNode(paragraph.getChildAtIndex(anchor.offset))) return;
  const before = anchor.offset > 0 ? paragraph.getChildAtIndex(anchor.offset - 1) : undefined;
  if ($isTextNode(before)) before.selectEnd();
}

/** A goal is always first, so nothing can be typed before it. */
export function keepCaretBehindGoal(selection: RangeSelection) {
  const goal = leadingGoalNode();
  const { anchor } = selection;
  if (!goal || !selection.isCollapsed() || anchor.offset !== 0) return;
  if (anchor.key === 'root' || goal.getParent()?.is(anchor.getNode())) goal.selectNext(0, 0);
}

/** Whether Home would reach the goal from here. */
export function isOnGoalLine(selection: RangeSelection): boolean {
  const paragraph = leadingGoalNode()?.getParent();
  if (!paragraph) return false;
  const node = selection.focus.getNode();
  if (node.is(paragraph)) {
    return !paragraph.getChildren().slice(0, selection.focus.offset).some($isLineBreakNode);
  }
  return !!node.getParent()?.is(paragraph) && !node.getPreviousSiblings().some($isLineBreakNode);
}
