import type { LexicalEditor } from 'lexical';

/**
 * The browser loses a selection that begins on a token, since the token can't be
 * edited. Here a token is a letter for the pointer too: a click goes to its nearer
 * side, a double click selects it, a drag may start on it. Answers the function
 * that stops this.
 */
export function selectTokensByPointer(editor: LexicalEditor) {
  const press = (event: MouseEvent) => {
    const { target, button, detail, clientX, clientY, shiftKey } = event;
    const selection = document.getSelection();
    if (!(target instanceof Element) || button !== 0 || !selection || target.closest('button')) return;
    const token = target.closest('.composer-block');
    const line = target.closest('.composer-p');
    if (detail >= 3 && line) {
      event.preventDefault();
      selection.setBaseAndExtent(line, 0, line, line.childNodes.length);
    } else if (token) {
      event.preventDefault();
      editor.getRootElement()?.focus({ preventScroll: true });
      const at = besideToken(token, clientX);
      if (detail === 2) selection.setBaseAndExtent(at.node, indexOf(token), at.node, indexOf(token) + 1);
      else if (shiftKey) selection.extend(at.node, at.offset);
      else selection.collapse(at.node, at.offset);
      followDrag(selection, clientX, clientY);
    }
  };
  return editor.registerRootListener((root, last) => {
    last?.removeEventListener('mousedown', press);
    root?.addEventListener('mousedown', press);
  });
}

/** Pixels that a click may move. */
const STILL = 3;

function followDrag(selection: Selection, fromX: number, fromY: number) {
  const move = ({ clientX, clientY }: MouseEvent) => {
    if (Math.hypot(clientX - fromX, clientY - fromY) < STILL) return;
    const at = placeAt(clientX, clientY);
    if (at) selection.extend(at.node, at.offset);
  };
  const end = () => {
    window.removeEventListener('mousemove', move);
    window.removeEventListener('mouseup', end);
  };
  window.addEventListener('mousemove', move);
  window.addEventListener('mouseup', end);
}

interface Place {
  node: Node;
  offset: number;
}

function placeAt(x: number, y: number): Place | undefined {
  const element = document.elementFromPoint(x, y);
  if (!element?.closest('.composer-editor')) return undefined;
  const token = element.closest('.composer-block');
  if (token) return besideToken(token, x);
  const range = document.caretRangeFromPoint(x, y);
  return range ? { node: range.startContainer, offset: range.startOffset } : undefined;
}

function besideToken(token: Element, x: number): Place {
  const { left, right } = token.getBoundingClientRect();
  const isBehind = x > (left + right) / 2;
  return { node: token.parentNode ?? token, offset: indexOf(token) + (isBehind ? 1 : 0) };
}

function indexOf(token: Element): number {
  return Array.from(token.parentNode?.childNodes ?? []).indexOf(token);
}
