import type { LayerNode, PseudoCssRule } from '../../document/types';
import { extractStyles } from './box-styles';
import type { PageStyles } from './style-source';
import { nameOf } from './text-runs';
import { isTransparent, pixels } from './values';

/** A visible "before" or "after" as a layer of its own, or nothing. */
export function extractPseudoChild(
  page: PageStyles,
  host: Element,
  pseudo: '::before' | '::after',
  parent: CSSStyleDeclaration,
  common: { readonly id: () => string; readonly sectionId?: string },
): LayerNode | undefined {
  const style = getComputedStyle(host, pseudo);
  const { content, display, visibility, opacity } = style;
  if (/^(?:|none|normal)$/.test(content) || display === 'none' || visibility === 'hidden' || Number(opacity) === 0) {
    return undefined;
  }
  const text = /^(["'])([^]*)\1$/.exec(content)?.[2]?.replace(/\\(["'\\])/g, '$1') ?? '';
  const hasText = text.trim() !== '';
  if (!hasText && !(isPainted(style) && (pixels(style.width) > 0 || pixels(style.height) > 0))) return undefined;
  const tag = hasText ? 'span' : 'div';
  const source = { style, tags: [tag], parent, isRoot: false, isEmpty: !hasText };
  const { typography, ...box } = extractStyles(page, source);
  const place = { ...(common.sectionId && { sectionId: common.sectionId }) };
  if (hasText) {
    return {
      id: common.id(),
      name: nameOf(text),
      kind: 'text',
      tag,
      ...place,
      content: text,
      ...box,
      ...(typography && { typography }),
    };
  }
  const shape = isRound(box.style?.radius) ? 'ellipse' : 'rect';
  const name = shape === 'ellipse' ? 'Ellipse' : 'Rectangle';
  return { id: common.id(), name, kind: 'shape', tag, ...place, shape, ...box };
}

export function isRound(radius: unknown): boolean {
  return radius === '50%' || radius === '9999px' || radius === '999px';
}

/** Whether a box can be seen without anything in it. */
export function isPainted(style: CSSStyleDeclaration): boolean {
  const widths = [style.borderTopWidth, style.borderRightWidth, style.borderBottomWidth, style.borderLeftWidth];
  return (
    !isTransparent(style.backgroundColor) ||
    style.backgroundImage !== 'none' ||
    style.boxShadow !== 'none' ||
    widths.some((width) => pixels(width) > 0)
  );
}

const TYPOGRAPHIC = [
  ...'float font-family font-size font-weight font-style line-height letter-spacing color'.split(' '),
  ...'padding-top padding-right padding-bottom padding-left margin-top margin-right margin-bottom margin-left'.split(
    ' ',
  ),
  ...'background-color border-radius text-transform'.split(' '),
];

/** Rules for the first letter and the first line, which no layer can stand for. */
export function extractTypoPseudos(
  { authored }: PageStyles,
  element: Element,
  style: CSSStyleDeclaration,
): PseudoCssRule[] | undefined {
  const rules: PseudoCssRule[] = [];
  for (const pseudo of ['::first-letter', '::first-line']) {
    if (!authored.pseudoElements.has(pseudo)) continue;
    const own = getComputedStyle(element, pseudo);
    const decls: Record<string, string> = {};
    for (const property of TYPOGRAPHIC) {
      const value = own.getPropertyValue(property);
      if (value && value !== style.getPropertyValue(property)) decls[property] = value;
    }
    if (Object.keys(decls).length > 0) rules.push({ pseudo, decls });
  }
  return rules.length > 0 ? rules : undefined;
}
