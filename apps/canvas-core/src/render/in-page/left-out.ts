/*
 * Finds effects in a drawing that a layer's shapes can't carry and reports them in one warning.
 * The selector only gathers candidates, computed styles then decide, and a set keeps a repeated
 * effect from being named twice.
 */
import { DEFINITIONS } from './used-shapes';

const MAY_LOSE = '[clip-path], [mask], [filter], [fill^="url"], [style], image, foreignObject';

/** Tells what of a drawing no shape of a layer can hold; a missing mask looks as if it was meant so. */
export function warnOfLeftOut(svg: SVGSVGElement, warn: (text: string) => void): void {
  const names = new Set<string>();
  for (const element of svg.querySelectorAll<SVGElement>(MAY_LOSE)) {
    if (element.closest(DEFINITIONS)) continue;
    const style = getComputedStyle(element);
    if (/^(?:image|foreignObject)$/.test(element.localName)) names.add(`<${element.localName}>`);
    // A clip counts only if it takes something away, so one that merely frames the whole shape
    // stays unmentioned.
    if (style.clipPath !== 'none' && cuts(element, style.clipPath)) names.add('clip-path');
    if (style.maskImage !== 'none') names.add('mask');
    if (style.filter !== 'none') names.add('filter');
    if (referenced(element, style.fill) instanceof SVGPatternElement) names.add('<pattern>');
  }
  if (names.size === 0) return;
  warn(`Left out inside <svg>: ${[...names].join(', ')}. Draw the shapes as they are to be seen.`);
}

function referenced(element: Element, value: string): Element | null {
  const id = /^url\(["']?#([^"')]+)/.exec(value)?.[1];
  return id ? (element.getRootNode() as Document).getElementById(id) : null;
}

/** Programs that export drawings often clip them to their own sheet. */
function cuts(element: SVGElement, value: string): boolean {
  // A clip that isn't a reference, or whose target isn't found, gives no sheet and therefore
  // counts as cutting.
  const [sheet, ...others] = referenced(element, value)?.children ?? [];
  if (!(sheet instanceof SVGRectElement) || others.length > 0 || !(element instanceof SVGGraphicsElement)) return true;
  const [x, y, width, height] = [sheet.x, sheet.y, sheet.width, sheet.height].map((length) => length.baseVal.value);
  const box = element.getBBox();
  // With a sheet from 0 to 100, a box from 10 with size 80 ends at 90 and fits; with size 95 it
  // ends at 105 and is cut.
  const isInside = (from: number, size: number, start = 0, room = 0) => from >= start && from + size <= start + room;
  return !isInside(box.x, box.width, x, width) || !isInside(box.y, box.height, y, height);
}
