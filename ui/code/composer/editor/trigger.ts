import { $getSelection, $isRangeSelection, $isTextNode } from 'lexical';
import { readComposerValue, selectionOffsets } from './selection';

/** What is being typed to call a pop-up. */
export interface ComposerTrigger {
  trigger: '@' | '$' | '/';
  /** What follows the trigger up to the caret. */
  text: string;
  /** Where it stands in the composer's text, once the caret may have moved on. */
  at?: number;
}

/** The trigger at the end of a text: at its start or after a blank, with no blank and no other trigger behind it. */
function triggerAtEnd(text: string): ComposerTrigger | undefined {
  let at = text.length - 1;
  while (at >= 0 && !/[\s@$/]/.test(text.charAt(at))) at -= 1;
  const trigger = text.charAt(at);
  if (trigger !== '@' && trigger !== '$' && trigger !== '/') return undefined;
  if (at > 0 && !/\s/.test(text.charAt(at - 1))) return undefined;
  return { trigger, text: text.slice(at + 1) };
}

/** Runs inside a read of the editor. */
export function detectTrigger(): ComposerTrigger | null {
  const selection = $getSelection();
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return null;
  const node = selection.anchor.getNode();
  if (!$isTextNode(node)) return null;
  const found = triggerAtEnd(node.getTextContent().slice(0, selection.anchor.offset));
  if (!found) return null;
  return found.trigger === '/' && !opensMessage(found) ? null : found;
}

/** Commands begin a message; only tokens, such as a goal, may stand before them. */
function opensMessage({ text }: ComposerTrigger): boolean {
  const read = readComposerValue();
  const slash = selectionOffsets(read).end - text.length - 1;
  let cursor = 0;
  for (const { start, end } of read.value.blocks) {
    if (start >= slash) break;
    if (read.value.text.slice(cursor, start).trim() !== '') return false;
    cursor = end;
  }
  return read.value.text.slice(cursor, slash).trim() === '';
}
