import { containerTagOf, textTagOf } from '../../markup/layer-tags';
import { type ReadStyle, styleReader } from './read-style';

/** What elements look like before anybody styles them. */
export interface TagDefaults {
  /** A bare element with this font size; its margins often depend on that. */
  of(tag: string, fontSize: string): ReadStyle;
  /** Whether the browser itself sets an inherited property for the tag, whatever is around it. */
  sets(tag: string, property: string): boolean;
  remove(): void;
}

/** Out of sight, but with values that a bare element has. */
const HIDDEN = 'position: fixed; left: 0; top: 0; width: 1000px; height: 0; overflow: hidden;';
/** Values that no bare element has by itself. */
const UNUSUAL =
  'color: rgb(1, 2, 3); font: oblique 10deg 850 31px/57px "Varnok Unusual"; letter-spacing: 3px; text-align: justify; text-transform: capitalize; white-space: break-spaces; font-variant-numeric: ordinal; direction: rtl; word-spacing: 2px; text-indent: 5px; list-style-type: square;';

/** Prepares all these tags at once: the browser works out all styles anew after each element that is added. */
export function createTagDefaults(elements: Iterable<Element>): TagDefaults {
  const plain = shadowHost('');
  const unusual = shadowHost(UNUSUAL);
  const around = styleReader(getComputedStyle(unusual.host));
  const bare = new Map<string, ReadStyle>();
  const samples = new Map<string, ReadStyle>();
  const of = (tag: string, fontSize: string) => {
    const key = `${tag} ${fontSize}`;
    let read = bare.get(key);
    if (!read) {
      read = probe(plain, tag, fontSize);
      bare.set(key, read);
    }
    return read;
  };
  const sampleOf = (tag: string) => {
    let read = samples.get(tag);
    if (!read) {
      read = probe(unusual, tag);
      samples.set(tag, read);
    }
    return read;
  };
  const wanted = new Set(['div', 'span', 'p'].map((tag) => `${tag} 16px`));
  for (const element of elements) {
    const { fontSize } = getComputedStyle(element);
    for (const tag of new Set([element.localName, ...drawnTags('text', element.localName), 'div'])) {
      wanted.add(`${tag} ${fontSize}`);
    }
  }
  for (const key of wanted) {
    const [tag = '', fontSize = ''] = key.split(' ');
    of(tag, fontSize);
    sampleOf(tag);
  }
  return {
    of,
    sets: (tag, property) => sampleOf(tag)(property) !== around(property),
    remove() {
      plain.host.remove();
      unusual.host.remove();
    },
  };
}

/** A root that none of the author's rules reach. */
function shadowHost(inherited: string): ShadowRoot {
  const host = document.createElement('div');
  host.style.cssText = `all: initial; ${inherited} ${HIDDEN}`;
  document.body.append(host);
  const root = host.attachShadow({ mode: 'open' });
  root.innerHTML = '<style>*, *::before, *::after { box-sizing: border-box; }</style>';
  return root;
}

function probe(root: ShadowRoot, tag: string, fontSize?: string): ReadStyle {
  const element =
    tag === 'svg' ? document.createElementNS('http://www.w3.org/2000/svg', 'svg') : document.createElement(tag);
  if (fontSize) element.style.fontSize = fontSize;
  // Its arrow comes with the details around it.
  const place = tag === 'summary' ? root.appendChild(document.createElement('details')) : root;
  place.append(element);
  return styleReader(getComputedStyle(element), element);
}

/** The elements as which a layer may be drawn: its own, and what the stage takes for it. */
export function drawnTags(kind: 'text' | 'frame' | 'shape', tag: string): string[] {
  if (kind === 'shape') return /^(?:t[dh]|col)$/.test(tag) ? [tag, 'div'] : [tag === 'hr' ? tag : 'div'];
  return [...new Set([tag, kind === 'text' ? textTagOf(tag) : containerTagOf(tag)])];
}
