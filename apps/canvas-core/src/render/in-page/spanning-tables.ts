import type { ReadStyle } from './read-style';
import { filled, type LayerStyles } from './style-source';

/*
 * Boxes that behave like a table know no cells over several columns. So the rows of a table with such
 * cells become grids with the same columns each.
 */

/** Pixels that a table as wide as its words gets in addition, or rounded borders would break them. */
const ROUNDING = 2;

const templates = new WeakMap<HTMLTableElement, string | undefined>();

/** The look of a table's part; that of everything else stays as it is. */
export function withColumns(element: Element, read: ReadStyle, styles: LayerStyles): LayerStyles {
  const table = element.closest('table');
  if (!table || !/^(?:table|thead|tbody|tfoot|tr|t[dh])$/.test(element.localName)) return styles;
  if (!templates.has(table)) templates.set(table, columnsOf(table));
  const columns = templates.get(table);
  if (columns === undefined) return styles;
  const { style = {}, layout } = styles;
  const { display: _display, 'border-collapse': _collapse, 'border-spacing': _spacing, ...css } = cssOf(style);
  const extraCss = filled(css);
  const { width, minWidth: _min, verticalAlign: _align, ...box } = style;
  if (element instanceof HTMLTableCellElement) {
    const align = { middle: 'center', bottom: 'end' }[read('vertical-align')];
    const cell = { ...box, ...collapsed(element, read, box), gridColumn: `span ${element.colSpan}` };
    const own = align ? { ...css, 'align-content': align } : extraCss;
    return { ...styles, layout: { ...layout, display: 'block' }, style: { ...cell, extraCss: own } };
  }
  const [across = '0px', down = across] = isCollapsed(read) ? [] : read('border-spacing').split(' ');
  if (element.localName === 'tr') {
    const row = { ...layout, display: 'grid', gridColumns: columns, columnGap: across };
    return { ...styles, layout: row, style: { ...box, extraCss } };
  }
  const stack = { ...layout, display: 'flex', direction: 'column', rowGap: down };
  const isTable = element === table;
  return {
    ...styles,
    layout: isTable && !isCollapsed(read) ? { ...stack, padding: `${down} ${across}` } : stack,
    style: { ...box, extraCss, ...(isTable && { width: width ?? `${table.offsetWidth + ROUNDING}px` }) },
  };
}

const cssOf = ({ extraCss }: Readonly<Record<string, unknown>>) => (extraCss ?? {}) as Record<string, unknown>;
const isCollapsed = (read: ReadStyle) => read('border-collapse') === 'collapse';

/** Of two borders that a table draws as one, the first stays. */
function collapsed(cell: HTMLTableCellElement, read: ReadStyle, box: Readonly<Record<string, unknown>>) {
  if (!isCollapsed(read)) return {};
  const row = cell.parentElement;
  const isFirstRow = row === cell.closest('table')?.rows[0];
  const sides = [
    ...(cell.previousElementSibling && read('border-right-width') !== '0px' ? ['borderLeft'] : []),
    ...(!isFirstRow && read('border-bottom-width') !== '0px' ? ['borderTop'] : []),
  ];
  if (sides.length === 0 || !(box.stroke || sides.some((side) => box[side]))) return {};
  return Object.fromEntries(sides.map((side) => [side, '0px']));
}

/** The columns as shares of the width; nothing for a table that needs none, or whose cells reach over rows. */
function columnsOf(table: HTMLTableElement): string | undefined {
  const cells = [...table.rows].flatMap((row) => [...row.cells]);
  if (cells.every(({ colSpan }) => colSpan === 1) || cells.some(({ rowSpan }) => rowSpan !== 1)) return undefined;
  const widths: number[] = [];
  for (const row of table.rows) {
    let at = 0;
    for (const cell of row.cells) {
      const share = cell.getBoundingClientRect().width / cell.colSpan;
      for (const end = at + cell.colSpan; at < end; at += 1) {
        if (cell.colSpan === 1 || widths[at] === undefined) widths[at] = share;
      }
    }
  }
  return widths.map((width) => `minmax(0px, ${Math.round(100 * width) / 100 || 1}fr)`).join(' ');
}
