import type { LexicalEditor } from 'lexical';

const MARK = 'data-wrap-inline-text';

/**
 * A word behind a token that is too long for any line, such as an address, would
 * leave the token alone on its line before it breaks. It may break anywhere, so
 * that it begins beside the token. Answers the function that takes everything back.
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
  const { paddingLeft, paddingRight } = getComputedStyle(root);
  const line = root.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  // All measures come before all changes, so that the page is laid out once.
  const found = Array.from(texts, (text) => ({ text, tooWide: isFirstWordTooWide(text, line) }));
  for (const { text, tooWide } of found) {
    if (text.hasAttribute(MARK) !== tooWide) text.toggleAttribute(MARK, tooWide);
  }
}

function isFirstWordTooWide(text: HTMLElement, line: number): boolean {
  const token = text.previousElementSibling;
  const { firstChild } = text;
  if (!token?.classList.contains('composer-block') || !(firstChild instanceof Text)) return false;
  const [word = ''] = /^\s*\S*/.exec(firstChild.data) ?? [];
  const range = document.createRange();
  range.setStart(firstChild, 0);
  range.setEnd(firstChild, word.length);
  return Array.from(range.getClientRects()).reduce((sum, rect) => sum + rect.width, 0) > line;
}
