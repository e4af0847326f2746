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

/** The number of an item whose list doesn't begin with 1. */
export function withListNumber(element: Element, read: ReadStyle, styles: LayerStyles): LayerStyles {
  const list = element.parentElement;
  if (element.localName !== 'li' || !(list instanceof HTMLOListElement) || list.start === 1) return styles;
  if (read('list-style-type') !== 'decimal') return styles;
  const at = [...list.children].filter(({ localName }) => localName === 'li').indexOf(element);
  const { style } = styles;
  const extraCss = { ...(style?.extraCss as object), 'list-style-type': `"${list.start + at}. "` };
  return { ...styles, style: { ...style, extraCss } };
}
