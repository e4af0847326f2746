import type { LayerNode } from '../document/types';

/** The names of the elements around a place, outermost first, in lower case. */
export type Around = readonly string[];

/** Elements that end a paragraph instead of standing in it. */
const PARAGRAPH_ENDS =
  /^(?:address|article|aside|blockquote|center|d[dlt]|details|dialog|div|fieldset|fig(?:caption|ure)|footer|h[1-6]|header|hgroup|li|main|menu|nav|[ou]l|p|pre|search|section|summary|table)$/;
const HEADING = /^h[1-6]$/;

/** The parts of a table and what may hold them. Everything else in a table is moved in front of it by a browser. */
const TABLE_PARTS = new Map([
  ['caption', ['table']],
  ['colgroup', ['table']],
  ['col', ['colgroup']],
  ['thead', ['table']],
  ['tbody', ['table']],
  ['tfoot', ['table']],
  ['tr', ['table', 'thead', 'tbody', 'tfoot']],
  ['th', ['tr']],
  ['td', ['tr']],
]);

const DISPLAY = new Map([
  ['a', 'inline'],
  ['button', 'inline-block'],
  ['li', 'list-item'],
  ['table', 'table'],
  ['caption', 'table-caption'],
  ['colgroup', 'table-column-group'],
  ['thead', 'table-header-group'],
  ['tbody', 'table-row-group'],
  ['tfoot', 'table-footer-group'],
  ['tr', 'table-row'],
  ['th', 'table-cell'],
  ['td', 'table-cell'],
]);

/** How a span behaves that stands for an element which a browser wouldn't leave at this place. */
export function displayOf(name: string): string {
  return DISPLAY.get(name) ?? 'block';
}

export function isTablePart(name: string, around: Around): boolean {
  return !!TABLE_PARTS.get(name)?.includes(around.at(-1) ?? '');
}

/** Whether a browser that reads the markup leaves the layer's element where it is written. */
export function fits(layer: LayerNode, name: string, around: Around): boolean {
  if (TABLE_PARTS.has(name)) return isTablePart(name, around);
  if (name === 'table' && !isWhole(layer, name)) return false;
  if (around.includes('p') && PARAGRAPH_ENDS.test(name)) return false;
  if (name === 'a' || name === 'button') return !around.includes(name);
  if (name === 'li') return nearest(around, ['li', 'ul', 'ol', 'menu']) !== 'li';
  if (name === 'dt' || name === 'dd') return (nearest(around, ['dt', 'dd', 'dl']) ?? 'dl') === 'dl';
  return !(HEADING.test(name) && HEADING.test(around.at(-1) ?? ''));
}

function nearest(around: Around, names: readonly string[]): string | undefined {
  return around.findLast((name) => names.includes(name));
}

/** Whether a table, or a part of one, holds nothing but the parts that belong there. */
function isWhole(layer: LayerNode, name: string): boolean {
  if (['caption', 'th', 'td'].includes(name) || layer.kind === 'shape') return true;
  if (layer.kind !== 'frame') return false;
  return layer.children.every((child) => {
    const part = child.tag?.toLowerCase() ?? '';
    return ['frame', 'text', 'shape'].includes(child.kind) && isTablePart(part, [name]) && isWhole(child, part);
  });
}
