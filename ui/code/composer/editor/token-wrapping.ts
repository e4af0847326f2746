import type { LexicalEditor } from 'lexical';

const MARK = 'data-wrap-inline-text';

/**
 * A long word behind a token would leave the token alone on its line. Such a
 * word may break anywhere, so that it begins beside the token. Answers the
 * function that takes everything back.
 */
export function wrapInlineText(editor: LexicalEditor) {
  let root: HTMLElement | null = null;
  const measure = () => {
    if (root && root.clientWidth > 0) measureWords(root);
  };
  const resized = new ResizeObserver(measure);
  const stopRoot = editor.registerRootListener((next) => {
    resized.disconnect();
    root = next;
    if (next) resized.observe(next);
    measure();
  });
  const stopUpdates = editor.registerUpdateListener(({ dirtyElements, dirtyLeaves }) => {
    if (dirtyElements.size > 0 || dirtyLeaves.size > 0) measure();
  });
  return () => {
    stopRoot();
    stopUpdates();
    resized.disconnect();
  };
}

function measureWords(root: HTMLElement) {
  const texts = root.querySelectorAll<HTMLElement>(`.composer-block + [data-lexical-text], [${MARK}]`);
  if (texts.length === 0) return;
  const style = getComputedStyle(root);
  const left = root.getBoundingClientRect().left + root.clientLeft + Number.parseFloat(style.paddingLeft);
  const right =
    root.getBoundingClientRect().left + root.clientLeft + root.clientWidth - Number.parseFloat(style.paddingRight);
  // All measures come before all changes, so that the page is laid out once.
  const found = Array.from(texts, (text) => ({ text, tooWide: isFirstWordTooWide(text, left, right) }));
  for (const { text, tooWide } of found) {
    if (text.hasAttribute(MARK) !== tooWide) text.toggleAttribute(MARK, tooWide);
  }
}

function isFirstWordTooWide(text: HTMLElement, left: number, right: number): boolean {
  const token = text.previousElementSibling;
  const { firstChild } = text;
  if (!token?.classList.contains('composer-block') || !(firstChild instanceof Text)) return false;
  const [word = ''] = /^\s*\S*/.exec(firstChild.data) ?? [];
  const range = document.createRange();
  range.setStart(firstChild, 0);
  range.setEnd(firstChild, word.length);
  const width = Array.from(range.getClientRects()).reduce((sum, rect) => sum + rect.width, 0);
  const box = token.getBoundingClientRect();
  const room = getComputedStyle(text).direction === 'rtl' ? box.left - left : right - box.right;
  return width > room;
}
