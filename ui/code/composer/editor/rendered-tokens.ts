/*
 * Turns a selection in a sent message back into composer segments for the clipboard, and marks the
 * tokens whose whole text is selected. Copying clones the selected range and walks the clone,
 * where a token's data-block attribute holds its block as JSON. Marking runs apart from that: a
 * selectionchange listener works out the covered tokens anew and compares them with those it
 * marked before.
 */
import type { ClipboardEvent } from 'react';
import { writeComposerClipboard } from '../../message/clipboard';
import { isSoundBlock } from '../../message/composer-tokens';
import { type ComposerSegment, segmentsToValue, type TokenBlock } from '../../message/composer-value';

/** Reads the tokens of a sent message back out of what is drawn. */
function rangeToSegments(range: Range): ComposerSegment[] {
  const segments: ComposerSegment[] = [];
  // Joins neighbouring texts, so the result never holds two text segments in a row, even where an
  // unreadable token fell back to its label.
  const addText = (text: string) => {
    const last = segments.at(-1);
    if (text === '') return;
    if (last?.kind === 'text') last.text += text;
    else segments.push({ kind: 'text', text });
  };
  const walk = (node: Node) => {
    if (node instanceof Text) {
      addText(node.data);
    } else if (node instanceof HTMLBRElement) {
      addText('\n');
    } else if (node instanceof HTMLElement && node.dataset.block !== undefined) {
      const block = readBlock(node.dataset.block);
      if (block) segments.push({ kind: 'block', block });
      else addText(node.textContent ?? '');
    } else {
      node.childNodes.forEach(walk);
    }
  };
  // A token that the range cuts is cloned with its attributes and so gives its whole block, while
  // a range inside one token's text clones bare characters and gives no block.
  walk(range.cloneContents());
  return segments;
}

function readBlock(json: string): TokenBlock | undefined {
  try {
    const block: unknown = JSON.parse(json);
    return isSoundBlock(block) ? block : undefined;
  } catch {
    return undefined;
  }
}

/** For `onCopy` of a sent message: its tokens paste back as tokens. */
export function copyWithBlocks(event: ClipboardEvent<Element>) {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return;
  const range = selection.getRangeAt(0);
  // A selection reaching beyond this message has its common ancestor outside the element, so the
  // browser's own copy stands.
  if (!event.currentTarget.contains(range.commonAncestorContainer)) return;
  const segments = rangeToSegments(range);
  if (!segments.some(({ kind }) => kind === 'block')) return;
  // Without this the browser would copy the plain selection and ignore the data written here.
  event.preventDefault();
  writeComposerClipboard(event.clipboardData, segmentsToValue(segments));
}

/** Shows a wholly selected token in the colour of the selection. Answers the function that stops it. */
export function trackTokenSelection(page: Document) {
  let marked: Element[] = [];
  const update = () => {
    const selection = page.getSelection();
    const next = selection && !selection.isCollapsed ? selectedTokens(selection) : [];
    for (const token of marked) if (!next.includes(token)) token.removeAttribute('data-selected');
    for (const token of next) token.setAttribute('data-selected', '');
    marked = next;
  };
  page.addEventListener('selectionchange', update);
  return () => page.removeEventListener('selectionchange', update);
}

function selectedTokens(selection: Selection): Element[] {
  return Array.from({ length: selection.rangeCount }, (_, at) => selection.getRangeAt(at)).flatMap((range) => {
    const { commonAncestorContainer: common } = range;
    // The common ancestor may be a text node, which has no descendants to search.
    const area = common instanceof Element ? common : common.parentElement;
    // The range may lie inside one token and still cover all of its text.
    const own = area?.closest('.composer-tok');
    const tokens = own ? [own] : [...(area?.getElementsByClassName('composer-tok') ?? [])];
    return tokens.filter((token) => covers(range, token));
  });
}

/**
 * Clips the range to the token and compares texts, so it doesn't matter at which nesting level the
 * edges lie. Of "testing", a range ending after three letters leaves "tes" and fails.
 */
function covers(range: Range, token: Element): boolean {
  if (!range.intersectsNode(token)) return false;
  const whole = token.ownerDocument.createRange();
  whole.selectNodeContents(token);
  const clipped = range.cloneRange();
  if (clipped.compareBoundaryPoints(Range.START_TO_START, whole) < 0) {
    clipped.setStart(whole.startContainer, whole.startOffset);
  }
  if (clipped.compareBoundaryPoints(Range.END_TO_END, whole) > 0) clipped.setEnd(whole.endContainer, whole.endOffset);
  return clipped.toString() === token.textContent;
}
