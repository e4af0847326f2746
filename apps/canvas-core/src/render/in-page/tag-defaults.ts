import { containerTagOf, textTagOf } from '../../markup/layer-tags';

/** What elements look like before anybody styles them. */
export interface TagDefaults {
  /** Values of a bare element with this font size; its margins often depend on that. */
  of(tag: string, fontSize: string): BareStyle;
  /** Whether the browser itself sets an inherited property for the tag, whatever is around it. */
  sets(tag: string, property: string): boolean;
  remove(): void;
}
export type BareStyle = (property: string) => string;

const HIDDEN = 'position: fixed; left: 0; top: 0; width: 1000px; height: 0; overflow: hidden; visibility: hidden;';
/** Values that no bare element has by itself. */
const UNUSUAL =
  'color: rgb(1, 2, 3); font: oblique 10deg 850 31px/57px "Varnok Unusual"; letter-spacing: 3px; text-align: justify; text-transform: capitalize; white-space: break-spaces; font-variant-numeric: ordinal; direction: rtl; word-spacing: 2px; text-indent: 5px; list-style-type: square;';

export function createTagDefaults(): TagDefaults {
  const plain = shadowHost('');
  const unusual = shadowHost(UNUSUAL);
  const around = getComputedStyle(unusual.host);
  const bare = new Map<string, BareStyle>();
  const samples = new Map<string, BareStyle>();
  return {
    of(tag, fontSize) {
      const key = `${tag} ${fontSize}`;
      let style = bare.get(key);
      if (!style) {
        style = probe(plain, tag, fontSize);
        bare.set(key, style);
      }
      return style;
    },
    sets(tag, property) {
      let style = samples.get(tag);
      if (!style) {
        style = probe(unusual, tag);
        samples.set(tag, style);
      }
      return style(property) !== around.getPropertyValue(property);
    },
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

function probe(root: ShadowRoot, tag: string, fontSize?: string): BareStyle {
  const element =
    tag === 'svg' ? document.createElementNS('http://www.w3.org/2000/svg', 'svg') : document.createElement(tag);
  if (fontSize) element.style.fontSize = fontSize;
  root.append(element);
  const style = getComputedStyle(element);
  const values = new Map<string, string>();
  return (property) => {
    let value = values.get(property);
    if (value === undefined) {
      value = style.getPropertyValue(property);
      values.set(property, value);
    }
    return value;
  };
}

/** The elements as which a layer may be drawn: its own, and what the stage takes for it. */
export function drawnTags(kind: 'text' | 'frame' | 'shape', tag: string): string[] {
  if (kind === 'shape') return /^(?:hr|t[dh]|col)$/.test(tag) ? [tag] : ['div'];
  return [...new Set([tag, kind === 'text' ? textTagOf(tag) : containerTagOf(tag)])];
}
