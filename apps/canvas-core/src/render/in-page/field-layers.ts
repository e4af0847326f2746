import { makeId } from '../../document/ids';
import type { FrameLayerNode, LayerNode } from '../../document/types';
import { extractStyles } from './box-styles';
import { fieldDrawing, fieldLayout, fieldText, isButtonField } from './form-fields';
import type { ReadStyle } from './read-style';
import type { Found, LayerStyles, PageStyles } from './style-source';
import { nameOf } from './text-runs';
import { pixels } from './values';

/** A field as a text that looks like it, or as the drawing that the browser has for it. */
export function fieldLayer(page: PageStyles, found: Found<HTMLElement>): LayerNode {
  const { element, read, common } = found;
  const tag = isButtonField(element) ? 'button' : 'div';
  const name = element.getAttribute('data-layer-name') || element.getAttribute('aria-label') || element.id;
  const styles = extractStyles(page, { ...found, tags: [tag], needsSize: true });
  const drawing = fieldDrawing(element, read);
  if (drawing) {
    return { ...common, kind: 'path', tag: 'svg', ...drawing, name: name || drawing.name, ...besideText(styles, read) };
  }
  const text = fieldText(element);
  if (!text) return { ...common, name: name || 'Field', kind: 'shape', tag: 'div', shape: 'rect', ...styles };
  const { content, color } = text;
  const own = tag === 'button' ? undefined : fieldLayout(element, read);
  const look = {
    ...common,
    name: name || nameOf(content) || 'Field',
    tag,
    ...styles,
    layout: { ...styles.layout, ...own?.layout },
    typography: { ...styles.typography, ...own?.typography, ...(color && { color }) },
  };
  const isList = element instanceof HTMLSelectElement && !element.multiple && read('appearance') !== 'none';
  return isList ? listLayer(page, look, content, read) : { ...look, kind: 'text', content };
}

/** The browser paints no background behind its drawings, and puts them on the line itself, not with their margin. */
function besideText({ typography: _none, style = {}, ...others }: LayerStyles, read: ReadStyle): LayerStyles {
  const { fill: _unseen, ...box } = style;
  const below = pixels(read('margin-bottom'));
  const isRaised = below > 0 && read('vertical-align') === 'baseline';
  return { ...others, style: { ...box, ...(isRaised && { verticalAlign: `${-below}px` }) } };
}

/** Pixels that a browser keeps free on both sides of the words. */
const INSET = 4;

/** Words with the arrow that says that there are others. */
function listLayer(
  { authored }: PageStyles,
  look: Omit<FrameLayerNode, 'kind' | 'children'>,
  content: string,
  read: ReadStyle,
): LayerNode {
  const { sectionId } = look;
  // Until somebody styles it, the browser doesn't draw it in its own colours.
  const isNative = !authored.has(read, 'background-color') && !authored.has(read, 'border-top-color');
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
    stroke: read('color'),
    style: { position: 'absolute', right: '3px', width: '10px', height: '8px' },
  };
  const style = { position: 'relative', ...look.style, ...(isNative && { fill: '#ffffff' }) };
  return { ...look, kind: 'frame', style, children: [words, arrow] };
}
