import { compositeOver, parseRgbaColor, type RgbaColor, VISIBLE_ALPHA } from '../../audit/contrast';

export const isTextFill = ({ backgroundClip }: CSSStyleDeclaration) => backgroundClip.split(', ').includes('text');

/** What is seen behind each element; looked up once for all that lie in one. */
export class Backgrounds {
  readonly #known = new Map<Element, string | undefined>();

  behind(element: Element): string {
    return this.#find(element) ?? 'rgb(255, 255, 255)';
  }

  #find(element: Element): string | undefined {
    if (this.#known.has(element)) return this.#known.get(element);
    const style = getComputedStyle(element);
    const own = isTextFill(style) ? undefined : backgroundOf(style);
    const color = parseRgbaColor(own);
    const isSolid = own !== undefined && (!color || color.a === 1);
    const below = isSolid ? undefined : this.#ground(element);
    const found = own === undefined ? below : seenThrough(own, color, below);
    this.#known.set(element, found);
    return found;
  }

  /** A picture's backdrop is not what the user sees: behind a loose layer lies the stage, dark or light. */
  #ground(element: Element): string | undefined {
    if (element.matches('[data-capture-root]')) return 'transparent';
    const { parentElement: parent } = element;
    return parent && !element.matches('[data-frame-id]') ? this.#find(parent) : undefined;
  }
}

/** A pale layer on a dark ground is dark: taken for itself it would count as white. */
export function seenThrough(own: string, color: RgbaColor | undefined, below: string | undefined): string {
  const under = parseRgbaColor(below);
  if (!color || !under) return own;
  const { r, g, b, a } = compositeOver(color, under);
  return `rgba(${r.toFixed(2)}, ${g.toFixed(2)}, ${b.toFixed(2)}, ${a.toFixed(3)})`;
}

/** A colour of the element itself: its background's, else the first visible one of a gradient. */
export function backgroundOf({ backgroundColor, backgroundImage }: CSSStyleDeclaration): string | undefined {
  const stops = backgroundImage.match(/rgba?\([^()]*\)/g) ?? [];
  return [backgroundColor, ...stops].find((text) => {
    const color = parseRgbaColor(text);
    return text !== '' && (!color || color.a > VISIBLE_ALPHA);
  });
}
