/*
 * Turns a progress bar or a range input into a frame layer with one shape layer inside. Two nested
 * divs are put beside the field for a moment, styled with the declarations that the page's style
 * sheets hold for its pseudo-elements, and read into layers. All reading and measuring has to
 * happen before they are removed, since an element outside the document has no computed styles or
 * size. Any other element yields an empty list.
 */
import { makeId } from '../../document/ids';
import type { LayerNode } from '../../document/types';
import { extractStyles } from './box-styles';
import { shareOf } from './form-fields';
import { styleReader } from './read-style';
import type { Fields, PageStyles } from './style-source';
import { splitTop } from './values';

/*
 * Sliders and bars that the author took from the browser to draw them himself. Nobody can read the
 * styles of their parts, so boxes with the same rules stand in for them.
 */

interface Parts {
  /** Around the other one, as wide as the field. */
  readonly outer: string;
  readonly inner: string;
  readonly share: number;
}

function partsOf(element: Element): Parts | undefined {
  if (element instanceof HTMLProgressElement) {
    // A progress element without a value has the position -1, which becomes a share of 0.
    return { outer: '::-webkit-progress-bar', inner: '::-webkit-progress-value', share: Math.max(0, element.position) };
  }
  if (!(element instanceof HTMLInputElement) || element.type !== 'range') return undefined;
  const share = shareOf(element, element.valueAsNumber);
  return { outer: '::-webkit-slider-runnable-track', inner: '::-webkit-slider-thumb', share };
}

/** The drawn parts of a field, or none for one without. */
export function styledParts(page: PageStyles, element: HTMLElement, sectionId: string): LayerNode[] {
  const parts = partsOf(element);
  if (!parts) return [];
  const isBar = element instanceof HTMLProgressElement;
  const field = document.createElement('div');
  const { width, height } = element.getBoundingClientRect();
  // Being absolute, it takes no room in the flow; its size gives percentages in the copied rules
  // something to refer to.
  field.style.cssText = `position: absolute; display: flex; width: ${width}px; height: ${height}px`;
  // The rules of its parts may use variables that only the field has.
  for (const [name, [value]] of element.computedStyleMap()) {
    if (name.startsWith('--')) field.style.setProperty(name, `${value}`);
  }
  const outer = field.appendChild(document.createElement('div'));
  // The copied rules come last, so that a height or an alignment of the author's replaces the one
  // given here.
  outer.style.cssText = `flex: 1; align-self: ${isBar ? 'stretch' : 'center'}; ${rulesFor(element, parts.outer)}`;
  const inner = outer.appendChild(document.createElement('div'));
  inner.style.cssText = `height: 100%; ${rulesFor(element, parts.inner)}`;
  element.after(field);
  const layer = (part: HTMLElement, name: string, own: Fields) => {
    const read = styleReader(getComputedStyle(part));
    const source = { element: part, read, parent: read, tags: ['div'], isRoot: false, needsSize: true };
    const { typography: _none, ...styles } = extractStyles(page, source);
    return { id: makeId('lyr'), name, tag: 'div', sectionId, ...styles, style: { ...styles.style, ...own } };
  };
  const share = `${Math.round(1000 * parts.share) / 10}%`;
  // The knob has to stay within its track: at a share of 0.25 a knob 16px wide gets calc(25% -
  // 4px), and at 1 it gets calc(100% - 16px), which ends at the track's edge.
  const left = `calc(${share} - ${Math.round(parts.share * inner.offsetWidth)}px)`;
  const child: LayerNode = {
    ...layer(
      inner,
      isBar ? 'Value' : 'Knob',
      isBar ? { width: share, height: '100%' } : { position: 'relative', left },
    ),
    kind: 'shape',
    shape: 'rect',
  };
  const around = layer(outer, isBar ? 'Bar' : 'Track', { width: '100%' });
  field.remove();
  return [{ ...around, kind: 'frame', children: [child] }];
}

function rulesFor(element: Element, part: string): string {
  const found: string[] = [];
  const visit = (rules: CSSRuleList) => {
    for (const rule of rules) {
      if (rule instanceof CSSMediaRule && !matchMedia(rule.conditionText).matches) continue;
      if (rule instanceof CSSStyleRule) {
        // A selector like input.a::-webkit-slider-thumb leaves input.a to be matched against the
        // field; a bare pseudo-element leaves nothing, which becomes * and fits every field.
        const hosts = splitTop(rule.selectorText, ',').flatMap((selector) =>
          selector.endsWith(part) ? [selector.slice(0, -part.length) || '*'] : [],
        );
        if (hosts.some((host) => element.matches(host))) found.push(rule.style.cssText);
      }
      if ('cssRules' in rule && rule.cssRules instanceof CSSRuleList) visit(rule.cssRules);
    }
  };
  for (const sheet of document.styleSheets) visit(sheet.cssRules);
  // Joined in the order of the sheets, so the later of two equally important declarations wins.
  return found.join(';');
}
