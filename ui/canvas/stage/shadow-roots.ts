import { CANVAS_BASE_RESET_CSS, type CanvasDocument, serializeTokensToCss } from '@varnok/canvas-core/interface';
import { serializeDocumentPseudoCss } from './layer-style';

const EDITED_TEXT = `.cv-layer-editing { outline: 1.5px solid #5a9bff !important; outline-offset: 1px; cursor: text; user-select: text; }
.cv-layer-editing::selection { background: rgb(90 155 255 / 45%); }`;

const ARTBOARD_SHADOW_CSS = `:host { all: initial; visibility: inherit; -webkit-locale: ""; display: block; color-scheme: light; width: 100%; height: 100%; user-select: none; }
${CANVAS_BASE_RESET_CSS}
.i { flex: none; }
.cv-artboard-content { position: relative; width: 100%; height: 100%; overflow: hidden; box-sizing: border-box; }
${EDITED_TEXT}`;

const LAYER_SHADOW_CSS = `:host { all: initial; visibility: inherit; -webkit-locale: ""; display: block; color-scheme: light; width: max-content; height: max-content; overflow: visible; user-select: none; }
${CANVAS_BASE_RESET_CSS}
.i { flex: none; }
${EDITED_TEXT}`;

const sheetOf = (css: string) => {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  return sheet;
};
const shared: { artboard?: CSSStyleSheet; layer?: CSSStyleSheet } = {};

/** A design never scrolls. The browser would bring a caret beyond an edge into sight, and leave everything shifted. */
const stayInPlace = ({ target }: Event) => {
  // Of a title that is cut off one has to see what one writes.
  if (!(target instanceof Element) || target.matches('.cv-layer-editing')) return;
  target.scrollTo({ left: 0, top: 0, behavior: 'instant' });
};

/** All roots of a view adopt the same few style sheets: a change of the document's tokens is one change. */
export class RootStyles {
  readonly #document = new CSSStyleSheet();
  #text = '';

  /** The document's variables and rules, for every root at once. */
  setDocument(doc: CanvasDocument): void {
    const text = [serializeTokensToCss(doc), serializeDocumentPseudoCss(doc)].filter(Boolean).join('\n');
    if (text === this.#text) return;
    this.#text = text;
    this.#document.replaceSync(text);
  }

  /** The same text, for markup that brings its own style element. */
  get documentCss(): string {
    return this.#text;
  }

  /** The element's shadow root, made when it has none yet. */
  open(host: HTMLElement, kind: 'artboard' | 'layer'): ShadowRoot {
    const root = host.shadowRoot ?? host.attachShadow({ mode: 'open' });
    root.addEventListener('scroll', stayInPlace, true);
    // Designs are in any language. With that of the window, words and quotations would look otherwise than in agents' pictures.
    host.lang = '';
    shared[kind] ??= sheetOf(kind === 'artboard' ? ARTBOARD_SHADOW_CSS : LAYER_SHADOW_CSS);
    root.adoptedStyleSheets = [shared[kind], this.#document];
    return root;
  }
}
