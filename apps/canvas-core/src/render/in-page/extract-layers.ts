import { makeId } from '../../document/ids';
import type { LayerNode } from '../../document/types';
import type { SourceStyles } from '../render-records';
import { readAuthoredStyles } from './authored-styles';
import { extractStyles } from './box-styles';
import { fieldLayout, fieldText, isButtonField, isFormField, tickDrawing } from './form-fields';
import { extractPseudoChild, extractTypoPseudos, isPainted, isRound } from './pseudo-layers';
import type { PageStyles } from './style-source';
import { createTagDefaults, drawnTags } from './tag-defaults';
import { contentsOf, directText, nameOf, textRun } from './text-runs';
import { extractSvgNode } from './vector-layers';

/** The layers of one section. */
export interface ExtractedSection {
  readonly id: string;
  readonly layers: readonly LayerNode[];
  readonly sourceStyles: Readonly<Record<string, SourceStyles>>;
}

const TEXT_LEAF_TAGS = new Set('h1 h2 h3 h4 h5 h6 p span strong em b i code label small a'.split(' '));
const NOTHING = 'style, script, link, meta, option, datalist, template, [type=hidden]';
const SOURCE_STYLES = [
  ['writingMode', 'writing-mode', 'horizontal-tb'],
  ['textOrientation', 'text-orientation', 'mixed'],
  ['opacity', 'opacity', '1'],
  ['mixBlendMode', 'mix-blend-mode', 'normal'],
] as const;
/** Ids by which a reference can name a layer. */
const LAYER_ID = /^[\w-]{2,64}$/;

/** Reads the rendered sections back as layers that look the same. */
function extractSections(): ExtractedSection[] {
  const frame = document.querySelector('[data-frame-id]');
  if (!frame) return [];
  const defaults = createTagDefaults();
  const page: PageStyles = { authored: readAuthoredStyles(frame), defaults };
  const around = getComputedStyle(frame);
  const taken = new Set<string>();
  const sections = [...frame.children].flatMap((wrapper) => {
    const id = wrapper.getAttribute('data-extract-section');
    if (!id) return [];
    const walk = new SectionWalk(page, id, taken);
    return [{ id, layers: walk.roots(wrapper, around), sourceStyles: walk.sourceStyles }];
  });
  defaults.remove();
  return sections;
}

class SectionWalk {
  readonly sourceStyles: Record<string, SourceStyles> = {};

  constructor(
    private readonly page: PageStyles,
    private readonly sectionId: string,
    private readonly taken: Set<string>,
  ) {}

  roots(wrapper: Element, around: CSSStyleDeclaration): LayerNode[] {
    const layers: LayerNode[] = [];
    for (const node of wrapper.childNodes) {
      if (node instanceof Element) layers.push(...this.#layer(node, around, true));
      else if (node instanceof Text && node.data.trim()) {
        const content = node.data.replace(/\s+/g, ' ').trim();
        layers.push({ id: makeId('lyr'), name: nameOf(node.data), kind: 'text', tag: 'p', ...this.#place(), content });
      }
    }
    return layers;
  }

  #place() {
    return { sectionId: this.sectionId };
  }

  /** The element's own id when others can refer to it and no layer has it yet. */
  #id(element: Element, style: CSSStyleDeclaration): string {
    const given = element.getAttribute('data-layer-id')?.trim() ?? '';
    const id = LAYER_ID.test(given) && !this.taken.has(given) ? given : makeId('lyr');
    this.taken.add(id);
    const unusual = SOURCE_STYLES.flatMap(([field, property, initial]) => {
      const value = style.getPropertyValue(property);
      return value && value !== initial ? [[field, value] as const] : [];
    });
    if (unusual.length > 0) this.sourceStyles[id] = Object.fromEntries(unusual);
    return id;
  }

  /** One layer, or none for an element that shows nothing. */
  #layer(element: Element, parent: CSSStyleDeclaration, isRoot: boolean): LayerNode[] {
    if (element.matches(NOTHING)) return [];
    const style = getComputedStyle(element);
    const common = { id: this.#id(element, style), ...this.#place(), isRoot };
    if (element.hasAttribute('data-canvas-icon')) return [this.#icon(element, style, parent, common)];
    if (element instanceof SVGSVGElement) return [extractSvgNode(this.page, element, parent, common)];
    if (element.localName === 'img') return [this.#image(element, style, parent, common)];
    if (element.localName === 'br') {
      const { id } = common;
      return [{ id, name: 'Line Break', kind: 'shape', tag: 'br', ...this.#place(), shape: 'line' }];
    }
    if (isFormField(element)) return [this.#field(element, style, parent, common)];
    return [this.#box(element, style, parent, common)];
  }

  #icon(element: Element, style: CSSStyleDeclaration, parent: CSSStyleDeclaration, { id, isRoot }: Common): LayerNode {
    const specification = element.getAttribute('data-canvas-icon') || 'lucide:sparkles';
    const [catalog, name = ''] = specification.includes(':') ? specification.split(':') : ['lucide', specification];
    const number = (attribute: string) => Number(element.getAttribute(attribute)) || undefined;
    const strokeWidth = number('data-icon-sw');
    const iconName = name.trim() || specification.trim();
    const source = { element, style, tags: ['span'], parent, isRoot, isEmpty: false };
    // Every icon is a box that centres its drawing.
    const { style: box = {}, effects } = extractStyles(this.page, source);
    const { width: _width, height: _height, flexShrink: _shrink, ...rest } = box;
    return {
      id,
      name: element.getAttribute('data-layer-name') || iconName,
      kind: 'icon',
      tag: 'icon',
      ...this.#place(),
      catalog: catalog === 'varnok' ? 'varnok' : 'lucide',
      iconName,
      size: number('data-icon-size') ?? (Number.parseFloat(style.width) || 16),
      ...(strokeWidth && { strokeWidth }),
      color: style.color,
      ...hiddenIf(style),
      ...(Object.keys(rest).length > 0 && { style: rest }),
      ...(effects && { effects }),
    };
  }

  #image(element: Element, style: CSSStyleDeclaration, parent: CSSStyleDeclaration, { id, isRoot }: Common): LayerNode {
    const source = { element, style, tags: ['img'], parent, isRoot, isEmpty: false };
    const { typography: _none, ...styles } = extractStyles(this.page, source);
    const attribute = (name: string) => element.getAttribute(name) || undefined;
    const alt = attribute('alt');
    return {
      id,
      name: attribute('data-layer-name') ?? alt ?? 'Image',
      kind: 'image',
      tag: 'img',
      ...this.#place(),
      assetId: attribute('data-asset-id') ?? attribute('src') ?? '',
      ...(alt && { alt }),
      fit: style.objectFit === 'contain' ? 'contain' : 'cover',
      ...hiddenIf(style),
      ...styles,
    };
  }

  /** A field as a text that looks like it, or as the drawing of its box. */
  #field(element: Element, style: CSSStyleDeclaration, parent: CSSStyleDeclaration, { id, isRoot }: Common): LayerNode {
    const tag = isButtonField(element) ? 'button' : 'div';
    const name = element.getAttribute('data-layer-name') || element.getAttribute('aria-label') || element.id;
    const styles = extractStyles(this.page, { element, style, tags: [tag], parent, isRoot, isEmpty: true });
    const common = { id, ...this.#place(), ...hiddenIf(style) };
    const drawing = tickDrawing(element, style);
    if (drawing) {
      const { layout, style: box, effects } = styles;
      return {
        ...common,
        name: name || 'Checkbox',
        kind: 'path',
        tag: 'svg',
        viewBox: '0 0 13 13',
        primitives: drawing,
        layout,
        style: box,
        effects,
      };
    }
    const text = fieldText(element);
    if (!text) return { ...common, ...styles, name: name || 'Field', kind: 'shape', tag: 'div', shape: 'rect' };
    const { content, color } = text;
    const own = tag === 'button' ? { layout: {}, typography: {} } : fieldLayout(element, style);
    return {
      ...common,
      name: name || nameOf(content) || 'Field',
      kind: 'text',
      tag,
      content,
      ...styles,
      layout: { ...styles.layout, ...own.layout },
      typography: { ...styles.typography, ...own.typography, ...(color && { color }) },
    };
  }

  #box(element: Element, style: CSSStyleDeclaration, parent: CSSStyleDeclaration, { id, isRoot }: Common): LayerNode {
    const tag = element.localName;
    const { page, sectionId } = this;
    const own = { id: () => makeId('lyr'), sectionId };
    const before = extractPseudoChild(page, element, '::before', style, own);
    const after = extractPseudoChild(page, element, '::after', style, own);
    const hasInside = before || after || [...element.children].some((child) => !child.matches('style, script'));
    const text = hasInside ? '' : directText(element, style);
    const kind = hasInside ? 'frame' : text || (TEXT_LEAF_TAGS.has(tag) && !isPainted(style)) ? 'text' : 'shape';
    const isEmpty = kind === 'shape';
    const tags = drawnTags(kind, tag);
    const {
      layout,
      style: box,
      effects,
      typography,
    } = extractStyles(page, { element, style, tags, parent, isRoot, isEmpty });
    const attribute = (name: string) => element.getAttribute(name) || undefined;
    const pseudoCss = isEmpty ? undefined : extractTypoPseudos(page, element, style);
    const look = {
      ...hiddenIf(style),
      ...(layout && { layout }),
      ...(typography && !isEmpty && { typography }),
      ...(box && { style: box }),
      ...(effects && { effects }),
      ...(pseudoCss && { pseudoCss }),
    };
    const given = attribute('data-layer-name');
    if (kind === 'text') {
      return { id, name: given ?? (text ? nameOf(text) : 'Text'), kind, tag, ...this.#place(), content: text, ...look };
    }
    if (kind === 'shape') {
      const shape = tag === 'hr' ? 'line' : isRound(box?.radius) ? 'ellipse' : 'rect';
      const name = given ?? attribute('aria-label') ?? attribute('id') ?? (tag === 'hr' ? 'Divider' : 'Shape');
      return { id, name, kind, tag, ...this.#place(), shape, ...look };
    }
    const children = [...(before ? [before] : []), ...this.#children(element, style), ...(after ? [after] : [])];
    const name = given ?? attribute('aria-label') ?? attribute('title') ?? attribute('id') ?? tag;
    return { id, name, kind, tag, ...this.#place(), ...look, children };
  }

  #children(element: Element, style: CSSStyleDeclaration): LayerNode[] {
    const layers: LayerNode[] = [];
    for (const part of contentsOf(element)) {
      if (part instanceof Element) {
        layers.push(...this.#layer(part, style, false));
        continue;
      }
      const content = textRun(part, style);
      if (!content) continue;
      const name = content === ' ' ? 'Word spacing' : nameOf(content) || 'Text';
      layers.push({ id: makeId('lyr'), name, kind: 'text', tag: 'span', ...this.#place(), content });
    }
    return layers;
  }
}

interface Common {
  readonly id: string;
  readonly isRoot: boolean;
}

function hiddenIf({ display }: CSSStyleDeclaration): { visible?: false } {
  return display === 'none' ? { visible: false } : {};
}

/** The script's value. */
export default extractSections();
