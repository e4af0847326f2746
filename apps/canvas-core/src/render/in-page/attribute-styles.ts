import { numeral } from './generated-content';
import type { ReadStyle } from './read-style';
import type { LayerStyles, PageStyles } from './style-source';

/* What only attributes of HTML tell, as the styles that say the same: layers have no attributes. */

/** The size of a picture, unless a style gives another. */
export function sizeAttributes({ authored }: PageStyles, element: Element, read: ReadStyle): Record<string, string> {
  const sizes = ['width', 'height'].flatMap((side) => {
    const [, number, percent] = /^\s*([\d.]+)(%?)/.exec(element.getAttribute(side) ?? '') ?? [];
    return number && !authored.has(read, side) ? [[side, `${number}${percent || 'px'}`]] : [];
  });
  return Object.fromEntries(sizes);
}

/** The number of an item when it isn't its place in the list. */
export function withListNumber(
  { counters }: PageStyles,
  element: Element,
  read: ReadStyle,
  styles: LayerStyles,
): LayerStyles {
  const list = element.parentElement;
  const isNumbered = list instanceof HTMLOListElement && read('display') === 'list-item';
  if (!isNumbered || !(list.start !== 1 || list.reversed || list.querySelector(':scope > [value]'))) return styles;
  const number = numeral(counters().ofItem(element) ?? 0, read('list-style-type'));
  if (number === undefined) return styles;
  const { style } = styles;
  const extraCss = { ...(style?.extraCss as object), 'list-style-type': `"${number}. "` };
  return { ...styles, style: { ...style, extraCss } };
}
