import type { ReadStyle } from './read-style';
import { isLibrary } from './vector-layers';

/** What a browser takes for one space. A no-break space is none: it keeps its width and its words together. */
const SPACES = /[ \t\n\r\f]+/g;

/** Stands for a line break among words whose own line ends say nothing. */
const BREAK = '\u2028';
const BROKEN = / ?\u2028 ?/g;

export function keepsSpaces(read: ReadStyle): boolean {
  return /pre|break-spaces/.test(read('white-space'));
}

/** The text of an element in which nothing else is drawn. */
export function directText(element: Element, read: ReadStyle): string {
  const text = [...element.childNodes].map((node) => (node instanceof Text ? node.data : '')).join('');
  if (keepsSpaces(read)) return text;
  const collapsed = text.replace(SPACES, ' ');
  // Inside a line, a space at the end parts the word from the next one.
  return read('display') === 'inline' && collapsed !== ' ' ? collapsed : trimmed(collapsed);
}

function trimmed(text: string): string {
  return text.replace(/^ | $/g, '');
}

/** The first words of a text, for a name. */
export function nameOf(text: string): string {
  return text.trim().slice(0, 32);
}

/** Texts with nothing drawn between them. As an item of a row or grid they hold their line breaks, too. */
export type Run = readonly (Text | HTMLBRElement)[];

/** The texts and elements of a container. What is hidden between texts follows them. */
export function contentsOf(element: Element, read: ReadStyle): (Element | Run)[] {
  const contents: (Element | Run)[] = [];
  const isBox = isBoxOfItems(read);
  let run: (Text | HTMLBRElement)[] | undefined;
  for (const node of element.childNodes) {
    if (node instanceof Text || (isBox && node instanceof HTMLBRElement)) {
      if (!run) {
        run = [];
        contents.push(run);
      }
      run.push(node);
    } else if (node instanceof Element) {
      contents.push(node);
      if (getComputedStyle(node).display !== 'none') run = undefined;
    }
  }
  // Breaks without words stand by themselves.
  return contents.flatMap((part) =>
    part instanceof Element || part.some((node) => node instanceof Text && node.data.trim())
      ? [part]
      : part.map((node) => (node instanceof Text ? [node] : node)),
  );
}

const isBoxOfItems = (read: ReadStyle) => /flex|grid/.test(read('display'));

/** What a text between elements shows: nothing, the space between two words, or a text. */
export function textRun(nodes: Run, around: ReadStyle): string {
  const isBox = isBoxOfItems(around);
  const data = nodes.map((node) => (node instanceof Text ? node.data : BREAK)).join('');
  if (keepsSpaces(around)) return isBox && !data.trim() ? '' : data.replaceAll(BREAK, '\n');
  const text = data.replace(SPACES, ' ');
  if (isBox) return trimmed(text).replaceAll(BROKEN, '\n');
  const before = isBesideText(nodes.at(0), 'previousSibling', around);
  const after = isBesideText(nodes.at(-1), 'nextSibling', around);
  if (text === ' ') return before && after ? ' ' : '';
  return (before ? text : text.replace(/^ /, '')).replace(/ $/, after ? ' ' : '');
}

/** Whether something of the same line follows in a direction. */
function isBesideText(
  node: Node | undefined,
  direction: 'previousSibling' | 'nextSibling',
  around: ReadStyle,
): boolean {
  for (let next = node?.[direction]; next; next = next[direction]) {
    if (next instanceof Text && next.data.trim()) return true;
    if (!(next instanceof Element)) continue;
    const style = getComputedStyle(next);
    if (isOutOfLine(style) || isLibrary(next)) continue;
    return style.display.startsWith('inline') && next.localName !== 'br';
  }
  if (around('display') === 'inline') return true;
  const pseudo = direction === 'nextSibling' ? '::after' : '::before';
  const mark = node?.parentElement && getComputedStyle(node.parentElement, pseudo);
  return !!mark && !/^(?:|none|normal)$/.test(mark.content) && !isOutOfLine(mark) && mark.display.startsWith('inline');
}

function isOutOfLine({ display, position, float }: CSSStyleDeclaration): boolean {
  return display === 'none' || position === 'absolute' || float !== 'none';
}
