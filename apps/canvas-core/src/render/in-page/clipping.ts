import type { Box } from '../../document/types';

/** Where things are cut off by what is around them. */
export class Clipping {
  readonly #known = new Map<Element, Box | undefined>();

  /** What is measured; itself it cuts nothing, or nobody would learn what lies outside. */
  constructor(private readonly root: Element) {}

  /** The part of a box that can be seen of something in an element. */
  shown(box: Box, within: Element | null): Box {
    const area = within && this.#areaIn(within);
    return area ? common(box, area) : box;
  }

  /** What is placed by itself leaves the boxes between it and its own container. */
  containerOf(element: Element): Element | null {
    const isPlaced = element instanceof HTMLElement && getComputedStyle(element).position === 'absolute';
    return isPlaced ? element.offsetParent : element.parentElement;
  }

  #areaIn(element: Element): Box | undefined {
    if (element === this.root || !this.root.contains(element)) return undefined;
    if (this.#known.has(element)) return this.#known.get(element);
    const container = this.containerOf(element);
    const around = container ? this.#areaIn(container) : undefined;
    const { left: x, top: y, width, height } = element.getBoundingClientRect();
    const isCut = getComputedStyle(element).overflow !== 'visible';
    const own = { x, y, width, height };
    const area = isCut ? (around ? common(own, around) : own) : around;
    this.#known.set(element, area);
    return area;
  }
}

function common(a: Box, b: Box): Box {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)];
  const [right, bottom] = [Math.min(a.x + a.width, b.x + b.width), Math.min(a.y + a.height, b.y + b.height)];
  return { x, y, width: Math.max(0, right - x), height: Math.max(0, bottom - y) };
}
