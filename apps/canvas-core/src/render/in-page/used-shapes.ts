import { SVG_PRIMITIVE_TAGS } from '../../markup/svg-shapes';

/** Shapes in these are not drawn themselves. */
export const DEFINITIONS = 'defs, clipPath, mask, symbol, pattern, marker';

/** Shapes that one write may repeat: references in references make megabytes, and hours, of a few lines. */
const MOST_COPIES = 2_000;
const PLACE = /^(?:x|y|width|height|(?:xlink:)?href)$/;
const NAMESPACE = 'http://www.w3.org/2000/svg';

type Warn = (use: Element, text: string) => void;

/**
 * Puts copies of what drawings show by reference where it is shown. The elements must not be
 * in the page yet, which would draw all of it at once.
 */
export function drawReferences(holder: Element, warn: Warn): void {
  const sources = new Map([...holder.querySelectorAll('svg [id], svg[id]')].map((element) => [element.id, element]));
  let copied = 0;
  const draw = (use: SVGUseElement, around: readonly Element[]) => {
    const name = use.href.baseVal;
    const source = sources.get(name.slice(1));
    if (!source) return warn(use, `<use href="${name}"> shows nothing: write what it names in the same call.`);
    // As in a browser, what holds itself isn't drawn.
    if (around.includes(source) || source.contains(use)) return undefined;
    // References alone multiply too.
    copied += Math.max(
      1,
      [source, ...source.querySelectorAll('*')].filter((element) => element.matches(SHAPES)).length,
    );
    if (copied > MOST_COPIES)
      return warn(use, `<use> repeats more than ${MOST_COPIES} shapes; the others are left out.`);
    const copy = copyFor(use, source);
    use.replaceWith(copy);
    for (const inner of copy.querySelectorAll('use')) draw(inner, [...around, source]);
    return undefined;
  };
  for (const use of holder.querySelectorAll('use')) if (!use.closest(DEFINITIONS)) draw(use, []);
  for (const use of holder.querySelectorAll('use')) use.remove();
}

const SHAPES = SVG_PRIMITIVE_TAGS.join(',');

function copyFor(use: SVGUseElement, source: Element): Element {
  const group = document.createElementNS(NAMESPACE, 'g');
  takeAttributes(group, use, PLACE);
  const [x, y] = [use.x.baseVal.value, use.y.baseVal.value];
  group.setAttribute('transform', `${use.getAttribute('transform') ?? ''} translate(${x} ${y})`);
  if (!/^(?:symbol|svg)$/.test(source.localName)) {
    group.append(source.cloneNode(true));
    return group;
  }
  // What has a grid of its own is fitted into the size that is asked for.
  const picture = document.createElementNS(NAMESPACE, 'svg');
  takeAttributes(picture, source, /^id$/);
  for (const side of ['width', 'height']) {
    const size = use.getAttribute(side);
    if (size) picture.setAttribute(side, size);
  }
  picture.append(...[...source.childNodes].map((node) => node.cloneNode(true)));
  group.append(picture);
  return group;
}

function takeAttributes(element: Element, from: Element, except: RegExp): void {
  for (const { name, value } of from.attributes) if (!except.test(name)) element.setAttribute(name, value);
}
