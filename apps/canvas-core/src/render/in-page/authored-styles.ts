/*
 * What the author declared, as the browser applied it. Each declaration gets a number, and
 * beside it stands a property of our own with this number and the same priority. So an
 * element's computed style names the declaration that won, whatever the selector, the media
 * query, the layer or the nesting.
 */
import type { ReadStyle } from './read-style';
import { readShorthands, withinShorthand } from './shorthands';

const MARK = '--varnok-won-';
/** The same for elements written from right to left, whose start is on the right. */
const RTL_MARK = '--varnok-won-rtl-';

/** Names that depend on the writing direction, under the ones that they have in ordinary text. */
const PHYSICAL = new Map([
  ['inline-size', 'width'],
  ['block-size', 'height'],
  ['min-inline-size', 'min-width'],
  ['min-block-size', 'min-height'],
  ['max-inline-size', 'max-width'],
  ['max-block-size', 'max-height'],
  ['inset-inline-start', 'left'],
  ['inset-inline-end', 'right'],
  ['inset-block-start', 'top'],
  ['inset-block-end', 'bottom'],
]);
for (const [flow, side] of [
  ['inline-start', 'left'],
  ['inline-end', 'right'],
  ['block-start', 'top'],
  ['block-end', 'bottom'],
]) {
  for (const box of ['margin', 'padding']) PHYSICAL.set(`${box}-${flow}`, `${box}-${side}`);
  for (const part of ['width', 'style', 'color']) PHYSICAL.set(`border-${flow}-${part}`, `border-${side}-${part}`);
}

/** The name that a declaration has where one writes from right to left; nothing where that makes no difference. */
function nameInRtl(property: string, name: string): string | undefined {
  if (!/left|right/.test(name)) return undefined;
  return PHYSICAL.has(property) ? name.replace(/left|right/, (side) => (side === 'left' ? 'right' : 'left')) : name;
}

const marksOf = (name: string) => (/left|right/.test(name) ? [MARK + name, RTL_MARK + name] : [MARK + name]);

interface Declaration {
  readonly style: CSSStyleDeclaration;
  readonly property: string;
}

export interface AuthoredStyles {
  /** Every declared property with the texts that it is given anywhere. */
  readonly texts: ReadonlyMap<string, ReadonlySet<string>>;
  /** Pseudo-elements for which there are rules, such as "::first-letter". */
  readonly pseudoElements: ReadonlySet<string>;
  /** Whether a declaration won, for the element or pseudo-element that is read. */
  has(read: ReadStyle, property: string): boolean;
  /** Its text; empty without one, and for words such as "inherit". */
  text(read: ReadStyle, property: string): string;
}

/** Numbers all declarations that may reach the frame's elements. */
export function readAuthoredStyles(frame: Element): AuthoredStyles {
  const declarations: Declaration[] = [];
  const texts = new Map<string, Set<string>>();
  const pseudoElements = new Set<string>();
  const overridden = readShorthands(frame);
  const resets: { style: CSSStyleDeclaration; number: number }[] = [];

  const mark = (style: CSSStyleDeclaration) => {
    // Taken first: the list grows with every mark.
    for (const property of Array.from(style)) {
      if (property.startsWith('--')) continue;
      const number = declarations.push({ style, property });
      if (property === 'all') resets.push({ style, number });
      const name = PHYSICAL.get(property) ?? property;
      const mirrored = nameInRtl(property, name);
      for (const each of new Set([name, mirrored ?? name])) {
        const known = texts.get(each) ?? new Set();
        texts.set(each, known.add(style.getPropertyValue(property)));
      }
      style.setProperty(MARK + name, `${number}`, style.getPropertyPriority(property));
      if (mirrored) style.setProperty(RTL_MARK + mirrored, `${number}`, style.getPropertyPriority(property));
    }
  };
  const visit = (rules: CSSRuleList) => {
    for (const rule of rules) {
      if (rule instanceof CSSKeyframesRule) continue;
      if (rule instanceof CSSStyleRule) {
        for (const [, name = ''] of rule.selectorText.matchAll(/::?(before|after|first-letter|first-line|marker)/gi)) {
          pseudoElements.add(`::${name.toLowerCase()}`);
        }
      }
      if ('style' in rule && rule.style instanceof CSSStyleDeclaration && !(rule instanceof CSSFontFaceRule)) {
        mark(rule.style);
      }
      if ('cssRules' in rule && rule.cssRules instanceof CSSRuleList) visit(rule.cssRules);
    }
  };
  for (const sheet of document.styleSheets) {
    const owner = sheet.ownerNode;
    if (owner instanceof Element && owner.matches('[data-canvas-base], [data-canvas-fonts]')) continue;
    visit(sheet.cssRules);
  }
  for (const element of frame.querySelectorAll<HTMLElement | SVGElement>('[data-extract-section] [style]')) {
    mark(element.style);
  }
  for (const { style, number } of resets) {
    const priority = style.getPropertyPriority('all');
    for (const name of texts.keys()) {
      for (const mark of marksOf(name)) {
        if (!style.getPropertyValue(mark)) style.setProperty(mark, `${number}`, priority);
      }
    }
  }
  // Only a declaration that reaches the element itself counts, not what it inherits.
  const own = document.createElement('style');
  own.dataset.canvasBase = '';
  own.textContent = [...texts.keys()]
    .flatMap(marksOf)
    .map((mark) => `@property ${mark} { syntax: "*"; inherits: false }`)
    .join('\n');
  document.head.append(own);

  const winner = (read: ReadStyle, property: string) => {
    if (!texts.has(property)) return undefined;
    const [mark = '', rtlMark = mark] = marksOf(property);
    return declarations[Number(read(rtlMark !== mark && read('direction') === 'rtl' ? rtlMark : mark)) - 1];
  };
  return {
    texts,
    pseudoElements,
    has: (read, property) => winner(read, property) !== undefined,
    text(read, property) {
      const declaration = winner(read, property);
      if (!declaration) return '';
      const { style } = declaration;
      const text =
        style.getPropertyValue(declaration.property).trim() ||
        (withinShorthand(style, property) ?? overridden(property, read(property)));
      return /^(?:inherit|initial|unset|revert|revert-layer)$/i.test(text) ? '' : text;
    },
  };
}
