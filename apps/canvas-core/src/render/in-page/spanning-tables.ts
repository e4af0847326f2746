import { withoutBorders } from './border-styles';
import { type ReadStyle, styleReader } from './read-style';
import { type Fields, filled, type LayerStyles, type PageStyles } from './style-source';
import { gridOf, type TableGrid } from './table-grid';
import { lookOfCell } from './table-lines';
import { pixels } from './values';

/*
 * Boxes that behave like a table know no cells over several columns or rows. So the rows of a table with
 * wide cells become grids with the same columns each; with tall cells the whole table becomes one grid,
 * in which rows have no boxes.
 */

const grids = new WeakMap<HTMLTableElement, TableGrid | undefined>();

/** The look of a table's part; that of everything else stays as it is. */
export function withColumns(page: PageStyles, element: Element, read: ReadStyle, styles: LayerStyles): LayerStyles {
  const table = element.closest('table');
  if (!table || !/^(?:table|caption|colgroup|thead|tbody|tfoot|tr|t[dh])$/.test(element.localName)) return styles;
  if (!grids.has(table)) grids.set(table, gridOf(table));
  const grid = grids.get(table);
  if (!grid) return styles;
  if (element instanceof HTMLTableCellElement) return cellIn(page, grid, element, read, styles);
  if (/^(?:caption|colgroup)$/.test(element.localName))
    return grid.hasTallCells ? besideRows(grid, element, styles) : styles;
  const isTable = element === table;
  if (grid.hasTallCells && !isTable) return { layout: { display: 'contents' }, typography: styles.typography };

  const { width, ...box } = withoutTable(styles.style);
  const [across = '0px', down = across] = isCollapsed(read) ? [] : read('border-spacing').split(' ');
  const columns = { display: 'grid', gridColumns: grid.columns, columnGap: across };
  if (element.localName === 'tr') return { ...styles, layout: { ...styles.layout, ...columns }, style: box };
  const stack = grid.hasTallCells ? columns : { display: 'flex', direction: 'column' };
  const layout = { ...styles.layout, ...stack, rowGap: down };
  if (!isTable) return { ...styles, layout, style: box };
  if (!isCollapsed(read)) {
    const edges = { top: down, right: across, bottom: down, left: across };
    const padding = Object.entries(edges).map(
      ([side, space]) => `${pixels(read(`padding-${side}`)) + pixels(space)}px`,
    );
    return {
      ...styles,
      layout: { ...layout, padding: padding.join(' ') },
      style: { ...box, width: width ?? grid.width },
    };
  }
  // Its lines are drawn by the cells, so that a caption stays outside of them. A padding says nothing here.
  const { padding: _padding, ...plain }: Fields = layout;
  return { ...styles, layout: plain, style: { ...withoutBorders(box), width: width ?? grid.width } };
}

const isCollapsed = (read: ReadStyle) => read('border-collapse') === 'collapse';

/** Without what only means something in a table. */
function withoutTable(style: Fields = {}): Fields {
  const { extraCss, minWidth: _min, verticalAlign: _align, ...box } = style;
  const {
    display: _display,
    'border-collapse': _collapse,
    'border-spacing': _spacing,
    ...css
  } = (extraCss ?? {}) as Fields;
  return { ...box, extraCss: filled(css) };
}

function besideRows({ first, cells }: TableGrid, element: Element, styles: LayerStyles): LayerStyles {
  if (element.localName === 'colgroup') return { layout: { display: 'none' } };
  return { ...styles, style: { ...styles.style, gridColumn: '1 / -1', gridRow: `${first || cells.length + 1}` } };
}

function cellIn(
  page: PageStyles,
  grid: TableGrid,
  cell: HTMLTableCellElement,
  read: ReadStyle,
  styles: LayerStyles,
): LayerStyles {
  const { width: _width, height, ...box } = withoutTable(styles.style);
  const { row = 0, column = 0, rows = 1, columns = 1 } = grid.places.get(cell) ?? {};
  const place = grid.hasTallCells
    ? { gridColumn: `${column + 1} / span ${columns}`, gridRow: `${grid.first + row + 1} / span ${rows}` }
    : { gridColumn: `span ${columns}` };
  const style: Fields = { ...box, ...lookOfCell(page, grid, cell, read), ...place };
  const align = { middle: 'center', bottom: 'end' }[read('vertical-align')];
  if (align) style.extraCss = { ...(box.extraCss as Fields | undefined), 'align-content': align };
  // Cells and rows of a table are as high as they say, or higher.
  const line = grid.hasTallCells && cell.parentElement && styleReader(getComputedStyle(cell.parentElement));
  const ofRow = line && page.authored.has(line, 'height') ? line('height') : undefined;
  if (height ?? ofRow) style.minHeight = height ?? ofRow;
  return { ...styles, layout: { ...styles.layout, display: 'block' }, style };
}
