import { collapsed } from '../../document/fields';
import { makeId } from '../../document/ids';
import type { FrameLayerNode, LayerNode } from '../../document/types';
import { withoutBorders } from './border-styles';
import { extractStyles } from './box-styles';
import { inheritedToken, textColorOf } from './drawn-colors';
import { fieldDrawing, fieldLayout, fieldText, isButtonField, isOpenList } from './form-fields';
import { extractPseudoChild } from './pseudo-layers';
import { type ReadStyle, styleReader } from './read-style';
import type { Fields, Found, LayerStyles, PageStyles } from './style-source';
import { styledParts } from './styled-parts';
import { nameOf } from './text-runs';
import { pixels } from './values';

/** A field as a text that looks like it, or as the drawing that the browser has for it. */
export function fieldLayer(page: PageStyles, found: Found<HTMLElement>): LayerNode {
  const { element, read, common } = found;
  const tag = isButtonField(element) ? 'button' : 'div';
  const name = element.getAttribute('data-layer-name') || element.getAttribute('aria-label') || element.id;
  const extracted = extractStyles(page, { ...found, tags: [tag], needsSize: true });
  const styles = { ...extracted, style: { ...extracted.style, ...widthFor(element, extracted.style) } };
  const drawing = fieldDrawing(element, read, inheritedToken(page.authored, element, 'accent-color'));
  if (drawing) {
    return { ...common, kind: 'path', tag: 'svg', ...drawing, name: name || drawing.name, ...besideText(styles, read) };
  }
  if (isOpenList(element)) {
    const { overflowX: _across, overflowY: _scrolled, ...style } = styles.style ?? {};
    const box = { ...common, name: name || 'List', tag, ...styles, style: { ...style, overflow: 'hidden' } };
    return { ...box, kind: 'frame', children: choicesOf(page, element, read, common.sectionId) };
  }
  const text = fieldText(element, page.authored);
  if (!text) return drawnByAuthor(page, { ...common, name: name || 'Field', tag: 'div', ...styles }, element, read);
  const { content, color } = text;
  const own = tag === 'button' ? undefined : fieldLayout(element, read);
  const box = tag === 'button' ? styles : withNativeLine(page, styles, read);
  const look = {
    ...common,
    name: name || nameOf(content) || 'Field',
    tag,
    ...box,
    layout: { ...box.layout, ...own?.layout },
    typography: { ...styles.typography, ...own?.typography, ...(color && { color }) },
  };
  const isList = element instanceof HTMLSelectElement && read('appearance') !== 'none';
  return isList ? listLayer(page, look, content, found) : { ...look, kind: 'text', content };
}

type FieldBox = Omit<FrameLayerNode, 'kind' | 'children'>;

/** A field without words, with the ticks, knobs and bars that its author has for it. */
function drawnByAuthor(page: PageStyles, box: FieldBox, element: HTMLElement, read: ReadStyle): LayerNode {
  const { sectionId = '', layout, style } = box;
  const own = { id: () => makeId('lyr'), sectionId };
  const marks = (['::before', '::after'] as const).flatMap(
    (pseudo) => extractPseudoChild(page, element, pseudo, read, own) ?? [],
  );
  if (marks.length > 0) return { ...box, kind: 'frame', children: marks };
  const children = styledParts(page, element, sectionId);
  if (children.length === 0) return { ...box, kind: 'shape', shape: 'rect' };
  // Contained, it has no line of text inside that would stand on the one around it.
  const extraCss = { ...(style?.extraCss as Fields | undefined), contain: 'layout' };
  return {
    ...box,
    layout: { ...layout, ...fieldLayout(element, read).layout },
    style: { ...style, ...placeOnLine(read), extraCss },
    kind: 'frame',
    children,
  };
}

/** A field stands on a line itself, not with its margin. */
function placeOnLine(read: ReadStyle): Fields {
  const below = pixels(read('margin-bottom'));
  return below > 0 && read('vertical-align') === 'baseline' ? { verticalAlign: `${-below}px` } : {};
}

/** A field is as wide as twenty letters by itself, and a box that shrinks to what it holds may rely on that. */
function widthFor(element: HTMLElement, { width }: Fields = {}): Fields {
  const { parentElement: parent, style } = element;
  if (!parent || typeof width !== 'string' || !width.endsWith('%')) return {};
  const [before, own] = [parent.offsetWidth, element.offsetWidth];
  const [given, priority] = [style.getPropertyValue('width'), style.getPropertyPriority('width')];
  style.setProperty('width', '0', 'important');
  const isRelied = parent.offsetWidth < before;
  style.setProperty('width', given, priority);
  return isRelied ? { width: `${own}px` } : {};
}

const isNative = ({ authored }: PageStyles, read: ReadStyle) =>
  !['background-color', 'border-top-color', 'border-top-width'].some((property) => authored.has(read, property));

/** Around a field that nobody styled, the browser draws a thinner line than its border says. */
function withNativeLine(page: PageStyles, styles: LayerStyles, read: ReadStyle): LayerStyles {
  if (read('border-top-style') !== 'inset' || !isNative(page, read)) return styles;
  const padding = ['top', 'right', 'bottom', 'left'].map(
    (side) => `${pixels(read(`padding-${side}`)) + pixels(read(`border-${side}-width`))}px`,
  );
  const stroke = { width: 1, style: 'solid', color: read('border-top-color'), align: 'inside' };
  return {
    ...styles,
    layout: { ...styles.layout, padding: padding.join(' ') },
    style: { radius: '2px', ...withoutBorders(styles.style), stroke },
  };
}

/** As many rows as the list has room for. */
function choicesOf(page: PageStyles, list: HTMLSelectElement, parent: ReadStyle, sectionId: string): LayerNode[] {
  const rows = list.querySelectorAll<HTMLOptionElement | HTMLOptGroupElement>('option, optgroup');
  return [...rows].slice(0, list.size || 4).map((element) => {
    const read = styleReader(getComputedStyle(element));
    const styles = extractStyles(page, { element, read, parent, tags: ['div'], isRoot: false, needsSize: false });
    const content = collapsed(element.label);
    const style = { minHeight: read('min-height'), ...styles.style };
    return {
      id: makeId('lyr'),
      name: nameOf(content) || 'Choice',
      kind: 'text',
      tag: 'div',
      sectionId,
      content,
      ...styles,
      style,
    };
  });
}

/** The browser paints no background behind its drawings. */
function besideText({ typography: _none, style = {}, ...others }: LayerStyles, read: ReadStyle): LayerStyles {
  const { fill: _unseen, ...box } = style;
  return { ...others, style: { ...box, ...placeOnLine(read) } };
}

/** Pixels that a browser keeps free on both sides of the words. */
const INSET = 4;

/** Words with the arrow that says that there are others. */
function listLayer(page: PageStyles, look: FieldBox, content: string, { element, read }: Found): LayerNode {
  const { sectionId } = look;
  const words: LayerNode = {
    id: makeId('lyr'),
    name: nameOf(content) || 'Choice',
    kind: 'text',
    tag: 'span',
    sectionId,
    content,
    style: { margin: `0 ${INSET}px` },
  };
  const arrow: LayerNode = {
    id: makeId('lyr'),
    name: 'Arrow',
    kind: 'path',
    tag: 'svg',
    sectionId,
    viewBox: '0 0 10 8',
    primitives: [{ tag: 'path', d: 'M1 2L5 6L9 2', attrs: { fill: 'none', 'stroke-width': '2' } }],
    stroke: textColorOf(page.authored, element),
    style: { position: 'absolute', right: '3px', width: '10px', height: '8px' },
  };
  // Until somebody styles it, the browser doesn't draw it in its own colours.
  const style = { position: 'relative', ...look.style, ...(isNative(page, read) && { fill: '#ffffff' }) };
  return { ...look, kind: 'frame', style, children: [words, arrow] };
}
