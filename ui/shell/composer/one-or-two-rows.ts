import { type RefObject, useEffect } from 'react';
import { prefersReducedMotion } from '../lib/use-reduced-motion';

/** Longer texts never fit beside the buttons, so they need no measuring. */
const SURELY_LONG = 400;
const MOVE = { duration: 220, easing: 'cubic-bezier(.2, .8, .2, 1)' };

interface RowOptions {
  /** Up to this width, in pixels, the text always has its own row. */
  stackedUpTo?: number;
  motion?: { duration: number; easing: string };
  /** The height of the composer goes along. */
  movesFrame?: boolean;
}

const NO_OPTIONS: RowOptions = {};

/**
 * Gives the text a row of its own as soon as it would wrap beside the buttons.
 * The answer stands in `data-multiline` of the composer line.
 */
export function useOneOrTwoRows(line: RefObject<HTMLElement | null>, options: RowOptions = NO_OPTIONS) {
  useEffect(() => {
    const element = line.current;
    const editor = element?.querySelector<HTMLElement>('.composer-editor');
    if (!element || !editor) return;
    const update = () => {
      // Out of sight it has no width, which says nothing about the rows.
      if (element.clientWidth === 0) return;
      const isNarrow = element.clientWidth <= (options.stackedUpTo ?? 0);
      const wraps = isNarrow || needsOwnRow(element, editor);
      if (wraps !== undefined) arrange(element, String(wraps), options);
    };
    const resized = new ResizeObserver(update);
    resized.observe(element);
    const edited = new MutationObserver(update);
    edited.observe(editor, { childList: true, characterData: true, subtree: true });
    return () => {
      resized.disconnect();
      edited.disconnect();
    };
  }, [line, options]);
}

function needsOwnRow(line: HTMLElement, editor: HTMLElement): boolean | undefined {
  const text = editor.textContent ?? '';
  if (text.length > SURELY_LONG || editor.childElementCount > 1) return true;
  // Beside the buttons already, it shows by itself whether it fits.
  if (line.dataset.multiline === 'false') return isHigherThanOneLine(editor);
  const width = widthBesideButtons(line);
  return width > 0 ? wrapsAt(editor, width) : undefined;
}

function isHigherThanOneLine(editor: HTMLElement): boolean {
  const { lineHeight, paddingTop, paddingBottom } = getComputedStyle(editor);
  const oneLine = [lineHeight, paddingTop, paddingBottom].reduce((sum, size) => sum + Number.parseFloat(size), 1);
  return editor.scrollHeight > oneLine;
}

function widthBesideButtons(line: HTMLElement): number {
  const { paddingLeft, paddingRight, columnGap } = getComputedStyle(line);
  const gap = Number.parseFloat(columnGap) || 0;
  const inner = line.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  return Array.from(line.querySelectorAll(':scope > :not(.composer-field-wrap, .composer-space)'))
    .map((child) => child.getBoundingClientRect().width)
    .filter((width) => width > 0)
    .reduce((left, width) => left - width - gap, inner);
}

/** Tried on a copy, so that the text under the caret never moves. */
function wrapsAt(editor: HTMLElement, width: number): boolean {
  const copy = editor.cloneNode(true);
  if (!(copy instanceof HTMLElement)) return false;
  copy.contentEditable = 'false';
  copy.inert = true;
  for (const child of copy.querySelectorAll('[id]')) child.removeAttribute('id');
  copy.removeAttribute('id');
  Object.assign(copy.style, {
    position: 'absolute',
    visibility: 'hidden',
    width: `${width}px`,
    height: 'auto',
    minHeight: '0',
    maxHeight: 'none',
  });
  editor.after(copy);
  const wraps = isHigherThanOneLine(copy);
  copy.remove();
  return wraps;
}

function arrange(line: HTMLElement, multiline: string, { motion = MOVE, movesFrame }: RowOptions) {
  const last = line.dataset.multiline;
  if (last === multiline) return;
  const children = Array.from(line.children);
  const frame = movesFrame ? line.parentElement : null;
  for (const moved of [frame, ...children]) for (const move of moved?.getAnimations() ?? []) move.cancel();
  const before = children.map((child) => child.getBoundingClientRect());
  const height = frame?.offsetHeight;
  line.dataset.multiline = multiline;
  // The first answer only says how it is.
  if (last === undefined || prefersReducedMotion()) return;
  children.forEach((child, at) => {
    const from = before[at];
    const to = child.getBoundingClientRect();
    if (!from || from.width === 0 || to.width === 0) return;
    const [x, y] = [from.left - to.left, from.top - to.top];
    if (x !== 0 || y !== 0) child.animate([{ translate: `${x}px ${y}px` }, { translate: '0 0' }], motion);
  });
  if (frame) frame.animate([{ height: `${height}px` }, { height: `${frame.offsetHeight}px` }], motion);
}
