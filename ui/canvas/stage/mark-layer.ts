/** One thing drawn over the designs, in screen pixels. */
export interface Mark {
  /** The same element goes on under the same key. */
  readonly key: string;
  readonly className: string;
  readonly left: number;
  readonly top: number;
  readonly width?: number;
  readonly height?: number;
  readonly angle?: number;
  /** Lines of many boxes at once, from the inner to the outer one; see `boxLines`. */
  readonly lines?: readonly string[];
  /** A figure or word of its own, with its class. */
  readonly label?: readonly [className: string, text: string];
  readonly data?: Readonly<Record<string, string>>;
  /** Parts that can be taken hold of, with where they stand in shares of the mark. */
  readonly handles?: readonly Handle[];
}

export interface Handle {
  readonly className: string;
  readonly data?: Readonly<Record<string, string>>;
  readonly at?: { readonly x: number; readonly y: number };
}

interface Drawn {
  readonly element: HTMLElement;
  readonly mark: Mark;
}

/** Draws marks without React, since they change with every move of the pointer. */
export class MarkLayer {
  readonly element = document.createElement('div');
  #drawn = new Map<string, Drawn>();

  draw(marks: readonly Mark[]): void {
    const before = this.#drawn;
    this.#drawn = new Map();
    let under: HTMLElement | undefined;
    for (const mark of marks) {
      const last = before.get(mark.key);
      before.delete(mark.key);
      const isSameKind = last?.mark.className === mark.className && last.mark.handles?.length === mark.handles?.length;
      const element = isSameKind && last ? last.element : createMark(mark);
      if (last && !isSameKind) last.element.replaceWith(element);
      else if (!last && under) under.after(element);
      else if (!last) this.element.prepend(element);
      under = element;
      place(element, mark, isSameKind ? last?.mark : undefined);
      this.#drawn.set(mark.key, { element, mark });
    }
    for (const { element } of before.values()) element.remove();
  }
}

/** The path of a thin line so far inside each box. */
export function boxLines(boxes: readonly Required<Pick<Mark, 'left' | 'top' | 'width' | 'height'>>[], inset: number) {
  return boxes
    .map(({ left, top, width, height }) => {
      const [across, down] = [width - 2 * inset, height - 2 * inset];
      return `M${left + inset} ${top + inset}h${across}v${down}h${-across}z`;
    })
    .join('');
}

const SVG = 'http://www.w3.org/2000/svg';

function createMark({ className, handles = [], lines }: Mark): HTMLElement {
  const element = document.createElement('div');
  element.className = className;
  if (lines) {
    const drawing = element.appendChild(document.createElementNS(SVG, 'svg'));
    drawing.append(...lines.map(() => document.createElementNS(SVG, 'path')));
  }
  for (const handle of handles) {
    const part = document.createElement('div');
    part.className = handle.className;
    Object.assign(part.dataset, handle.data);
    element.append(part);
  }
  return element;
}

function place(element: HTMLElement, mark: Mark, last: Mark | undefined) {
  const { left, top, width, height, angle, label, data, handles, lines } = mark;
  if (left !== last?.left) element.style.left = `${left}px`;
  if (top !== last?.top) element.style.top = `${top}px`;
  if (width !== last?.width) element.style.width = width === undefined ? '' : `${width}px`;
  if (height !== last?.height) element.style.height = height === undefined ? '' : `${height}px`;
  if (angle !== last?.angle) element.style.rotate = angle === undefined ? '' : `${angle}rad`;
  if (data) Object.assign(element.dataset, data);
  lines?.forEach((line, index) => element.firstElementChild?.children[index]?.setAttribute('d', line));
  handles?.forEach(({ at }, index) => {
    const part = element.children[index];
    if (!at || !(part instanceof HTMLElement)) return;
    part.style.left = `${at.x * 100}%`;
    part.style.top = `${at.y * 100}%`;
  });
  if (label?.[1] === last?.label?.[1]) return;
  const text = element.querySelector(':scope > b') ?? element.appendChild(document.createElement('b'));
  if (!label) return text.remove();
  [text.className, text.textContent] = label;
}
