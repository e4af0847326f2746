import type { LayerNode, PseudoCssRule } from '../../document/types';
import { extractStyles } from './box-styles';
import { generatedText } from './generated-content';
import { type ReadStyle, styleReader } from './read-style';
import type { PageStyles } from './style-source';
import { nameOf } from './text-runs';
import { isTransparent, pixels, tokenOr } from './values';

/** A visible "before" or "after" as a layer of its own, or nothing. */
export function extractPseudoChild(
  page: PageStyles,
  host: Element,
  pseudo: '::before' | '::after',
  parent: ReadStyle,
  common: { readonly id: () => string; readonly sectionId: string },
): LayerNode | undefined {
  if (!page.authored.pseudoElements.has(pseudo)) return undefined;
  const read = styleReader(getComputedStyle(host, pseudo), host);
  const content = read('content');
  if (/^(?:|none|normal)$/.test(content) || read('display') === 'none') return undefined;
  // These come with the tag.
  if (host.localName === 'q' && /^(?:open|close)-quote$/.test(content)) return undefined;
  const numbers = content.includes('counter') ? page.counters().at(host, pseudo) : new Map();
  const generated = generatedText(content, numbers, read('quotes'));
  if (generated === undefined) {
    const name = nameOf(host.textContent) || host.localName;
    page.warn(`“${name}” loses the content of its ${pseudo}, ${content.slice(0, 60)}: write it as text or draw it.`);
  }
  const text = generated ?? '';
  const hasText = text.trim() !== '';
  const isHidden = read('visibility') === 'hidden' || Number(read('opacity')) === 0;
  const isDrawn = !isHidden && (hasText || hasPaintedBox(read));
  if (!isDrawn && !takesRoom(read, parent)) return undefined;
  const tag = hasText ? 'span' : 'div';
  const source = { read, tags: [tag], parent, isRoot: false, needsSize: false };
  const { typography, ...box } = extractStyles(page, source);
  const { sectionId } = common;
  if (hasText) {
    return { id: common.id(), name: nameOf(text), kind: 'text', tag, sectionId, content: text, ...box, typography };
  }
  const shape = isRound(box.style?.radius) ? 'ellipse' : 'rect';
  const name = isDrawn ? (shape === 'ellipse' ? 'Ellipse' : 'Rectangle') : 'Spacer';
  return { id: common.id(), name, kind: 'shape', tag, sectionId, shape, ...box };
}

/** Ticks and dots are also made of nothing but shadows. */
function hasPaintedBox(read: ReadStyle): boolean {
  const hasSize = pixels(read('width')) > 0 || pixels(read('height')) > 0 || read('box-shadow') !== 'none';
  return hasSize && isPainted(read);
}

/** Unseen it can still hold a place: a cell of a grid, the height that gives its host a shape, or the end of floats. */
function takesRoom(read: ReadStyle, around: ReadStyle): boolean {
  if (/^(?:absolute|fixed)$/.test(read('position'))) return false;
  return /(?:flex|grid)$/.test(around('display')) || pixels(read('height')) > 0 || read('clear') !== 'none';
}

export function isRound(radius: unknown): boolean {
  return radius === '50%' || radius === '9999px' || radius === '999px';
}

/** Whether a box can be seen without anything in it. */
export function isPainted(read: ReadStyle): boolean {
  return (
    !isTransparent(read('background-color')) ||
    read('background-image') !== 'none' ||
    read('box-shadow') !== 'none' ||
    (read('border-style') !== 'none' && /[1-9]/.test(read('border-width')))
  );
}

const TYPE = 'font-family font-size font-weight font-style color'.split(' ');
const TYPOGRAPHIC = [
  ...TYPE,
  ...'float line-height letter-spacing background-color border-radius text-transform'.split(' '),
  ...['padding', 'margin'].flatMap((box) => ['top', 'right', 'bottom', 'left'].map((side) => `${box}-${side}`)),
];
/** What their rules may say that a layer keeps. */
const KEPT = new Map([
  ['::first-letter', TYPOGRAPHIC],
  ['::first-line', TYPOGRAPHIC],
  ['::marker', ['content', ...TYPE]],
]);

/** Rules for the first letter, the first line and the sign of a list's item, which no layer can stand for. */
export function extractTypoPseudos(
  { authored }: PageStyles,
  element: Element,
  read: ReadStyle,
): PseudoCssRule[] | undefined {
  const rules: PseudoCssRule[] = [];
  for (const [pseudo, properties] of KEPT) {
    if (!authored.pseudoElements.has(pseudo) || (pseudo === '::marker' && read('display') !== 'list-item')) continue;
    const own = styleReader(getComputedStyle(element, pseudo), element);
    // Without a rule of its own it reads as an element with no box.
    if (![...authored.texts.keys()].some((property) => authored.has(own, property))) continue;
    const decls: Record<string, string> = {};
    for (const property of properties) {
      const value = own(property);
      if (value && value !== read(property)) decls[property] = tokenOr(authored, own, property);
    }
    if (Object.keys(decls).length > 0) rules.push({ pseudo, decls });
  }
  return rules.length > 0 ? rules : undefined;
}
