import { TOKEN_BUCKETS } from '../document/new-document';
import type { CanvasDocument, LayerNode, TokenBucket } from '../document/types';
import { cssString, isSafeCssValue, isSafeDeclaration, isTokenName, PSEUDO_ELEMENTS, styleText } from './safe-markup';

/** Stands in the place of pictures, which have no assets. */
const IMAGE_SIGN = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="18" height="18" fill="none" stroke="#888888" stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round"><rect x="3" y="3" width="18" height="18" rx="3"/><circle cx="9" cy="9" r="2"/><path d="m21 15-3.1-3.1a2 2 0 0 0-2.8 0L6 21"/></svg>`;

/**
 * Base rules of every page and shadow root in which frames and layers are drawn. A picture that has
 * a description but no address would be a mere word in its line, without its size.
 */
export const CANVAS_BASE_RESET_CSS = `*, *::before, *::after { box-sizing: border-box; }
html, body { margin: 0; padding: 0; background: transparent; }
img[data-layer-kind] { display: inline-block; background: #1e1e20; object-fit: none !important; -webkit-user-drag: none; content: url("data:image/svg+xml,${encodeURIComponent(IMAGE_SIGN)}"); }`;

const VARIABLE_PART: Readonly<Record<TokenBucket, string>> = {
  colors: 'color',
  fonts: 'font',
  spacing: 'space',
  radii: 'radius',
  shadows: 'shadow',
};

/** The document's tokens as variables, such as --cv-color-brand; a token that could disturb other rules is left out. */
export function tokenVariables({ tokens }: Pick<CanvasDocument, 'tokens'>): [name: string, value: string][] {
  return TOKEN_BUCKETS.flatMap((bucket) =>
    Object.entries(tokens[bucket])
      .filter(([name, value]) => isTokenName(name) && isSafeCssValue(value))
      .map(([name, value]): [string, string] => [`--cv-${VARIABLE_PART[bucket]}-${name}`, styleText(value)]),
  );
}

export function serializeTokensToCss(doc: Pick<CanvasDocument, 'tokens'>): string {
  const variables = tokenVariables(doc).map(([name, value]) => `${name}: ${value};`);
  return variables.length > 0 ? `:host, .cv-frame-scope { ${variables.join(' ')} }` : '';
}

/** The rules for first letters, first lines and list signs, of the layers and of everything inside them. */
export function serializePseudoCssForLayers(layers: readonly LayerNode[]): string {
  const rules: string[] = [];
  for (const layer of layers) collectPseudoRules(layer, rules);
  return rules.join('\n');
}

function collectPseudoRules(layer: LayerNode, rules: string[]): void {
  for (const { pseudo, decls } of layer.pseudoCss ?? []) {
    const body = Object.entries(decls)
      .filter(([property, value]) => isSafeDeclaration(property, value))
      .map(([property, value]) => `${property}: ${styleText(value)};`);
    if (body.length === 0 || !PSEUDO_ELEMENTS.includes(pseudo)) continue;
    rules.push(`[data-layer-id=${cssString(layer.id)}]${pseudo} { ${body.join(' ')} }`);
  }
  if (layer.kind === 'frame') for (const child of layer.children) collectPseudoRules(child, rules);
}
