import { contrastRatio, type LayerNode } from '@varnok/canvas-core/interface';
import type { Point } from '../stage/viewport';
import type { CanvasParts } from '../state/canvas-state';
import { gradientColorAt, splitTopLevelCommas } from './gradient-color';

const LIGHT_TEXT_COLOR = '#fafafa';
const DARK_TEXT_COLOR = '#111113';
/** The page's own ground is light or dark as the appearance is, and so is what is written on it. */
const PAGE_TEXT_COLOR = `light-dark(${DARK_TEXT_COLOR}, ${LIGHT_TEXT_COLOR})`;

/** Of all texts that are written on the canvas. */
export const TEXT_FONT = '"Manrope", -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif';

/** Whether a text still has the colour that it got by what it was written on or dragged to. */
export function hasGroundsColor({ typography }: LayerNode): boolean {
  if (typography?.color === PAGE_TEXT_COLOR) return true;
  return typography?.fontFamily === TEXT_FONT && [LIGHT_TEXT_COLOR, DARK_TEXT_COLOR].includes(String(typography.color));
}

/** The colour in which a new text can be read where it is put, whatever lies there. */
export function pickTextColor(stage: HTMLElement | undefined, clientX: number, clientY: number): string {
  const context = stage && pixel(stage.ownerDocument);
  if (!context) return LIGHT_TEXT_COLOR;
  const under = stage.ownerDocument.elementsFromPoint(clientX, clientY).reverse();
  const inside = under.filter((element) => element !== stage && stage.contains(element));
  if (!inside.some((element) => element.closest('.cv-frame-wrap, .cv-page-layer-wrap'))) return PAGE_TEXT_COLOR;
  paint(context, [stage, ...inside], { clientX, clientY });
  const [red = 0, green = 0, blue = 0, alpha] = context.getImageData(0, 0, 1, 1).data;
  if (!alpha) return LIGHT_TEXT_COLOR;
  const background = `rgb(${red},${green},${blue})`;
  const dark = contrastRatio(DARK_TEXT_COLOR, background) ?? 0;
  return dark > (contrastRatio(LIGHT_TEXT_COLOR, background) ?? 0) ? DARK_TEXT_COLOR : LIGHT_TEXT_COLOR;
}

/** The same for a point of the page. */
export function textColorAt({ live, elements }: CanvasParts, { x, y }: Point): string {
  const { left, top } = elements.toStageRect({ x, y, width: 0, height: 0 });
  const stage = live.stageRect();
  return pickTextColor(live.stage, left + (stage?.left ?? 0) + 1, top + (stage?.top ?? 0) + 1);
}

function pixel(document: Document): CanvasRenderingContext2D | null {
  const canvas = document.createElement('canvas');
  canvas.width = 1;
  canvas.height = 1;
  return canvas.getContext('2d', { willReadFrequently: true });
}

interface At {
  readonly clientX: number;
  readonly clientY: number;
}

/** Paints the elements under a point onto one pixel, the lowest first. */
function paint(context: CanvasRenderingContext2D, elements: readonly Element[], at: At) {
  for (let index = 0; index < elements.length; index += 1) {
    const element = elements[index];
    if (!element) continue;
    const opacity = Number(getComputedStyle(element).opacity);
    if (opacity === 1) {
      paintElement(context, element, at);
      continue;
    }
    // What lies in it is as translucent as the element, all together.
    let end = index + 1;
    while (elements[end] && element.contains(elements[end] ?? null)) end += 1;
    const group = opacity > 0 ? pixel(element.ownerDocument) : null;
    if (group) {
      paintElement(group, element, at);
      paint(group, elements.slice(index + 1, end), at);
      context.globalAlpha = opacity;
      context.drawImage(group.canvas, 0, 0);
      context.globalAlpha = 1;
    }
    index = end - 1;
  }
}

function paintElement(context: CanvasRenderingContext2D, element: Element, at: At) {
  const { backgroundColor, backgroundImage, backgroundClip } = getComputedStyle(element);
  if (backgroundClip !== 'text') {
    fill(context, backgroundColor);
    const layers = backgroundImage.includes('gradient(') ? splitTopLevelCommas(backgroundImage).reverse() : [];
    for (const layer of layers) fill(context, gradientColorAt(layer, element, at.clientX, at.clientY));
  }
  const root = element.shadowRoot;
  if (!root) return;
  const inside = root.elementsFromPoint(at.clientX, at.clientY).filter((inner) => inner.getRootNode() === root);
  paint(context, inside.reverse(), at);
}

function fill(context: CanvasRenderingContext2D, color: string | undefined) {
  if (!color) return;
  // A colour that can't be read leaves the last one in place.
  context.fillStyle = 'transparent';
  context.fillStyle = color;
  context.fillRect(0, 0, 1, 1);
}
