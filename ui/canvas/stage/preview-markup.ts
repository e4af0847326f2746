import {
  escapeHtml,
  FORBIDDEN_ELEMENTS,
  inertStyles,
  isInnerAddress,
  isSafeCssValue,
  prepareIconsInHtml,
  type ResolveIconSvg,
  sectionStyles,
} from '@varnok/canvas-core/interface';
import createPurifier, { type DOMPurify } from 'dompurify';
import type { PreviewSection } from '../state/canvas-state';

interface ShadowFrameMarkupInput {
  readonly frameId: string;
  /** CSS pixels. */
  readonly width: number;
  readonly height: number;
  readonly background?: string;
  /** Further declarations, joined by "; ". */
  readonly frameInlineStyle?: string;
  readonly baseResetCss: string;
  readonly tokenCss?: string;
  /** In the order in which they are written. */
  readonly sections: readonly PreviewSection[];
  readonly resolveIconSvg?: ResolveIconSvg;
}

const HOST_CSS =
  ':host { all: initial; visibility: inherit; display: block; color-scheme: light; width: 100%; height: 100%; user-select: none; }';

/** What a shadow root shows of a frame that an agent is still writing. */
export function buildShadowFrameMarkup(input: ShadowFrameMarkupInput): string {
  const { frameId, width, height, background, frameInlineStyle, baseResetCss, tokenCss, sections } = input;
  const css = [HOST_CSS, baseResetCss, forHost(tokenCss ?? '')].filter(Boolean).join('\n');
  const style = [
    'position: relative',
    'overflow: hidden',
    'box-sizing: border-box',
    `width: ${width}px`,
    `height: ${height}px`,
    background && isSafeCssValue(background) && `background: ${background}`,
    frameInlineStyle,
  ];
  const written = sections.map(({ id, html }) => {
    const inner = cleanHtml(prepareIconsInHtml(html, input.resolveIconSvg));
    return `<div data-extract-section="${escapeHtml(id)}" style="display:contents">${inner}</div>`;
  });
  // Each section's rules on their own, or one left open would take the next section's with it.
  const inert = sections.map(({ id, css }) => ({ id, css: css && forHost(inertStyles(css)) }));
  const styles = sectionStyles(inert).map((css) => `<style>${css}</style>`);
  const frame = `data-frame-id="${escapeHtml(frameId)}" style="${escapeHtml(style.filter(Boolean).join('; '))}"`;
  return `<style>${css}</style>${styles.join('')}<div ${frame}>${written.join('\n')}</div>`;
}

/** Styles are written for a document; the frame's root is a host. */
function forHost(css: string): string {
  return css.replace(/:root\b/g, ':host');
}

let purifier: DOMPurify | undefined;

/** Agents' HTML is drawn inside the application's own page, where an address would be asked for as the user. */
function cleanHtml(html: string): string {
  purifier ??= preparedPurifier();
  return purifier.sanitize(html, {
    // A style element in front would be lost otherwise.
    FORCE_BODY: true,
    FORBID_TAGS: [...FORBIDDEN_ELEMENTS],
    // Names inside a shadow root hide nothing of the document.
    SANITIZE_DOM: false,
  });
}

const ADDRESS = /^(?:src|srcset|href|xlink:href|poster|background|action|cite|longdesc|usemap)$/i;
/** Attributes that are read as CSS; drawings have some of their own. */
const STYLE = /^(?:style|fill|stroke|filter|mask|clip-path|cursor|marker(?:-\w+)?)$/i;

function preparedPurifier(): DOMPurify {
  const own = createPurifier(window);
  own.addHook('uponSanitizeElement', (node, { tagName }) => {
    if (tagName === 'style') node.textContent = forHost(inertStyles(node.textContent ?? ''));
  });
  own.addHook('uponSanitizeAttribute', (_element, attribute) => {
    const { attrName, attrValue } = attribute;
    if (ADDRESS.test(attrName)) attribute.keepAttr = isInnerAddress(attrValue);
    else if (STYLE.test(attrName)) attribute.attrValue = inertStyles(attrValue);
  });
  return own;
}
