/*
 * Turns the rendered sections of a frame into a tree of layers by walking their elements and
 * reading computed and authored styles. `extractSections` gathers what the walks share and then
 * runs one `SectionWalk` for each section. Within a walk, `#layers` picks the kind of layer for an
 * element, and `#box` goes back through `#inside` to `#layers` for its content, so each step gets
 * the style of its parent. The set of used ids is common to the sections, while warnings and
 * source styles are collected for each section. The tag defaults have to stay until the last walk
 * is over and are removed then.
 */
import { makeId } from '../../document/ids';
import { PICTURE_WARNING } from '../../document/picture-warning';
import type { LayerNode } from '../../document/types';
import type { SourceStyles } from '../render-records';
import { sizeAttributes, withListNumber } from './attribute-styles';
import { readAuthoredStyles } from './authored-styles';
import { extractStyles } from './box-styles';
import { type Counters, countIn } from './counters';
import { textColorOf } from './drawn-colors';
import { fieldLayer } from './field-layers';
import { isFormField } from './form-fields';
import { PAGE_ROOT, type SectionWarnings } from './place-sections';
import { extractPseudoChild, extractTypoPseudos, isPainted, isRound } from './pseudo-layers';
import { type ReadStyle, styleReader } from './read-style';
import { withColumns } from './spanning-tables';
import { type Found, filled, type PageStyles } from './style-source';
import { createTagDefaults, drawnTags } from './tag-defaults';
import { contentsOf, directText, keepsSpaces, nameOf, type Run, textRun } from './text-runs';
import { extractSvgNode, isLibrary } from './vector-layers';

/** The layers of one section. */
export interface ExtractedSection {
  readonly id: string;
  readonly layers: readonly LayerNode[];
  /**
   * Keyed by layer id, with entries just for layers where one of the `SOURCE_STYLES` differs from
   * its initial value.
   */
  readonly sourceStyles: Readonly<Record<string, SourceStyles>>;
  /** What was written and can't be in layers. */
  readonly warnings: readonly string[];
}

/**
 * Without words and without paint these stay texts, so an empty `span` is an empty text and not a
 * shape.
 */
const TEXT_LEAF_TAGS = new Set('h1 h2 h3 h4 h5 h6 p span strong em b i code label small a'.split(' '));
/**
 * Elements that give no layer. `#box` uses the same list to decide whether an element has content,
 * so a `p` that holds a `style` and words is still a plain text.
 */
const NOTHING = 'style, script, link, meta, title, option, datalist, template, [type=hidden]';
/**
 * Name of the field, name of the CSS property, and the initial value at which nothing is recorded.
 */
const SOURCE_STYLES = [
  ['writingMode', 'writing-mode', 'horizontal-tb'],
  ['textOrientation', 'text-orientation', 'mixed'],
  ['opacity', 'opacity', '1'],
  ['mixBlendMode', 'mix-blend-mode', 'normal'],
] as const;
/** Ids by which a reference can name a layer. */
const LAYER_ID = /^[\w-]{2,64}$/;

/** Reads the rendered sections back as layers that look the same. The document can't be used for anything else then. */
export function extractSections(frame: Element, placed: SectionWarnings): ExtractedSection[] {
  const authored = readAuthoredStyles(frame);
  const defaults = createTagDefaults(frame.querySelectorAll('[data-extract-section] *'));
  // The style around the roots, against which they are compared just as inner elements are with
  // their parent.
  const around = styleReader(getComputedStyle(frame), frame);
  let counted: Counters | undefined;
  // Counting goes through the whole frame, so it waits until a layer asks for a counter and then
  // happens once for the sections together.
  const counters = () => {
    counted ??= countIn(frame);
    return counted;
  };
  // Shared by the walks, so a layer id that appears in two sections is kept in the first and
  // replaced in the second.
  const taken = new Set<string>();
  const isOnPage = frame.getAttribute('data-frame-id') === PAGE_ROOT;
  const sections = [...frame.children].map((wrapper) => {
    const id = wrapper.getAttribute('data-extract-section') ?? '';
    // Starts with what placing the section had to report. Being a set, it keeps repeated warnings
    // once.
    const warnings = new Set(placed.get(id));
    const page = { authored, defaults, counters, warn: (text: string) => void warnings.add(text) };
    const walk = new SectionWalk(page, id, taken, isOnPage);
    return { id, layers: walk.roots(wrapper, around), sourceStyles: walk.sourceStyles, warnings: [...warnings] };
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
    /** Its roots are drawn each for itself, not in a frame. */
    private readonly isOnPage: boolean,
  ) {}

  roots(wrapper: Element, around: ReadStyle): LayerNode[] {
    const { sectionId } = this;
    return contentsOf(wrapper, around).flatMap((part): LayerNode[] => {
      if (part instanceof Element) return this.#layers(part, around, true);
      // In a frame, words keep their outer space as a `span`. On the page they stand alone, so
      // they are trimmed to a paragraph, and blank ones disappear.
      if (!this.isOnPage) return this.#inside(part, around);
      const content = textRun(part, around).trim();
      return content ? [{ id: makeId('lyr'), name: nameOf(content), kind: 'text', tag: 'p', sectionId, content }] : [];
    });
  }

  /** One layer, or none for an element that shows nothing. */
  #layers(element: Element, parent: ReadStyle, isRoot: boolean): LayerNode[] {
    // Comes before `#idOf`, so skipped elements neither use up an id nor leave source styles
    // behind.
    if (element.matches(NOTHING) || isLibrary(element)) return [];
    const read = styleReader(getComputedStyle(element), element);
    const id = this.#idOf(element, read);
    // Hidden elements stay as layers. For visible ones this is `false`, and spreading `false` adds
    // no key.
    const hidden = read('display') === 'none' && { visible: false as const };
    const found = { element, read, parent, isRoot, common: { id, sectionId: this.sectionId, ...hidden } };
    // Has to be asked before the general box: the wrapper is an ordinary element with a drawing
    // inside and would otherwise become a frame.
    if (element.hasAttribute('data-canvas-icon')) return [this.#icon(found)];
    if (element instanceof SVGSVGElement) {
      return [extractSvgNode(this.page, element, found, found.common)];
    }
    if (element instanceof HTMLImageElement) return [this.#image({ ...found, element })];
    if (element.localName === 'br') {
      return [{ id, sectionId: this.sectionId, name: 'Line Break', kind: 'shape', tag: 'br', shape: 'line' }];
    }
    return [isFormField(element) ? fieldLayer(this.page, { ...found, element }) : this.#box(found)];
  }

  /** The element's own id when others can refer to it and no layer has it yet. */
  #idOf(element: Element, read: ReadStyle): string {
    const given = element.getAttribute('data-layer-id')?.trim() ?? '';
    const id = LAYER_ID.test(given) && !this.taken.has(given) ? given : makeId('lyr');
    // Generated ids are noted as well, so a later element can't claim one as its own.
    this.taken.add(id);
    const unusual = SOURCE_STYLES.filter(([, property, initial]) => read(property) !== initial);
    if (unusual.length > 0) {
      this.sourceStyles[id] = Object.fromEntries(unusual.map(([field, property]) => [field, read(property)]));
    }
    return id;
  }

  #icon(found: Found): LayerNode {
    const { element, read, common } = found;
    const specification = element.getAttribute('data-canvas-icon') || 'lucide:sparkles';
    // "lucide:star" gives catalogue and name, and a plain "star" belongs to `lucide`.
    const [catalog, name = ''] = specification.includes(':') ? specification.split(':') : ['lucide', specification];
    // A missing attribute, one that is no number and 0 all give `undefined`, so the size falls
    // back to the computed width and then to 16.
    const number = (attribute: string) => Number(element.getAttribute(attribute)) || undefined;
    const iconName = name.trim() || specification.trim();
    // Every icon is a box that centres its drawing, so its own layout says nothing.
    const { style = {}, effects } = extractStyles(this.page, { ...found, tags: ['span'], needsSize: false });
    // The size is a field of its own on an icon, so width and height in the style would say it
    // twice.
    const { width: _width, height: _height, flexShrink: _shrink, ...box } = style;
    return {
      ...common,
      name: element.getAttribute('data-layer-name') || iconName,
      kind: 'icon',
      tag: 'icon',
      catalog: catalog === 'varnok' ? 'varnok' : 'lucide',
      iconName,
      size: number('data-icon-size') ?? (Number.parseFloat(read('width')) || 16),
      strokeWidth: number('data-icon-sw'),
      color: textColorOf(this.page.authored, element),
      style: Object.keys(box).length > 0 ? box : undefined,
      effects,
    };
  }

  #image(found: Found<HTMLImageElement>): LayerNode {
    const { element, read, common } = found;
    // Without its picture nothing else gives the layer the size that it has here.
    const isLoaded = element.naturalWidth > 0;
    const { typography: _none, ...styles } = extractStyles(this.page, { ...found, tags: ['img'], needsSize: isLoaded });
    const sizes = isLoaded ? {} : sizeAttributes(this.page, element, read);
    // An empty attribute counts as absent, so a picture with `alt=""` is called "Image".
    const attribute = (name: string) => element.getAttribute(name) || undefined;
    const alt = attribute('alt');
    this.page.warn(PICTURE_WARNING);
    return {
      ...common,
      name: attribute('data-layer-name') ?? alt ?? 'Image',
      kind: 'image',
      tag: 'img',
      assetId: attribute('data-asset-id') ?? attribute('src') ?? '',
      alt,
      fit: read('object-fit') === 'contain' ? 'contain' : 'cover',
      ...styles,
      style: filled({ ...sizes, ...styles.style }),
    };
  }

  #box(found: Found): LayerNode {
    const { element, read, common } = found;
    const { page, sectionId } = this;
    const own = { id: () => makeId('lyr'), sectionId };
    const before = extractPseudoChild(page, element, '::before', read, own);
    const after = extractPseudoChild(page, element, '::after', read, own);
    // With marks of its own a quotation needs none of the browser's.
    const tag = element.localName === 'q' && (before || after) ? 'span' : element.localName;
    // Decides between frame and leaf. A pseudo-element with a layer is enough to make a frame,
    // because the words then need a layer beside it.
    const hasInside = before || after || [...element.children].some((child) => !child.matches(NOTHING));
    const text = hasInside ? '' : directText(element, read);
    const kind = hasInside ? 'frame' : text || (TEXT_LEAF_TAGS.has(tag) && !isPainted(read)) ? 'text' : 'shape';
    // A loose box has nothing around it, and a button without words isn't as wide as its line.
    const needsSize = kind === 'shape' && ((found.isRoot && this.isOnPage) || tag === 'button');
    const extracted = extractStyles(page, { ...found, tags: drawnTags(kind, tag), needsSize });
    const sizes = /^(?:table|t[dh])$/.test(tag) ? sizeAttributes(page, element, read) : {};
    // Written sizes come second and so win over those from attributes.
    const plain = { ...extracted, style: filled({ ...sizes, ...extracted.style }) };
    const { typography, ...styles } = withListNumber(page, element, read, withColumns(page, element, read, plain));
    const attribute = (name: string) => element.getAttribute(name) || undefined;
    const given = attribute('data-layer-name');
    if (kind === 'shape') {
      const shape = tag === 'hr' ? 'line' : isRound(styles.style?.radius) ? 'ellipse' : 'rect';
      const name = given ?? attribute('aria-label') ?? attribute('id') ?? (tag === 'hr' ? 'Divider' : 'Shape');
      return { ...common, name, kind, tag, shape, ...styles };
    }
    const look = { ...styles, typography, pseudoCss: extractTypoPseudos(page, element, read) };
    if (kind === 'text')
      return { ...common, name: given ?? (nameOf(text) || 'Text'), kind, tag, content: text, ...look };
    // A closed `details` still has its content in the document, so the hiding has to be marked on
    // the layers. Only the summary is left visible.
    const isClosed = element instanceof HTMLDetailsElement && !element.open;
    const inside = contentsOf(element, read).flatMap((part) =>
      this.#inside(part, read).map((layer) =>
        isClosed && layer.tag !== 'summary' ? { ...layer, visible: false as const } : layer,
      ),
    );
    const children = [...(before ? [before] : []), ...inside, ...(after ? [after] : [])];
    const name = given ?? attribute('aria-label') ?? attribute('title') ?? attribute('id') ?? tag;
    return { ...common, name, kind, tag, ...look, children };
  }

  #inside(part: Element | Run, around: ReadStyle): LayerNode[] {
    if (part instanceof Element) return this.#layers(part, around, false);
    const content = textRun(part, around);
    if (!content) return [];
    const name = content === ' ' ? 'Word spacing' : nameOf(content) || 'Text';
    // A break can end up inside one text, as in a flex row where "a", `br` and "b" form a single
    // item. `pre-line` shows that break and still collapses blanks. Where the surroundings keep
    // spaces anyway, it isn't needed.
    const isBroken = content.includes('\n') && !keepsSpaces(around);
    const typography = isBroken ? { whiteSpace: 'pre-line' } : undefined;
    return [{ id: makeId('lyr'), name, kind: 'text', tag: 'span', sectionId: this.sectionId, content, typography }];
  }
}
