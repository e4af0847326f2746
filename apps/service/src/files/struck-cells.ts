import { attributesOf, isOff, localName, openPackage, parseMarkup } from './office-package';

/** The names of cells that are crossed out as a whole, by sheet; the reader of workbooks leaves out how cells look. */
export function struckCells(workbook: Uint8Array): ReadonlyMap<string, ReadonlySet<string>> {
  const found = new Map<string, Set<string>>();
  try {
    const { main, relations, read } = openPackage(workbook, 'xl/workbook.xml');
    const related = relations(main);
    const textOf = (part = '') => read([part]).get(part) ?? '';
    const struck = struckStyles(textOf(related.find(({ type }) => type === 'styles')?.part));
    if (struck.size === 0) return found;
    for (const { name = '', 'r:id': id } of attributesOf(textOf(main), 'sheet')) {
      const cells = new Set<string>();
      found.set(name, cells);
      parseMarkup(textOf(related.find((each) => each.id === id)?.part), (parser) => {
        parser.on('opentag', ({ name: full, attributes }) => {
          if (localName(full) === 'c' && struck.has(String(attributes.s))) cells.add(String(attributes.r));
        });
      });
    }
  } catch (error) {
    // Of a workbook that is odd or very large the values are still worth having.
    console.error(error);
  }
  return found;
}

/** Numbers of the cell styles whose font is crossed out. */
function struckStyles(xml: string): Set<string> {
  const fonts = new Set<number>();
  const struck = new Set<string>();
  let section = '';
  /** How many fonts or cell styles there were so far. */
  let count = 0;
  parseMarkup(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      const name = localName(full);
      if (name === 'fonts' || name === 'cellXfs') [section, count] = [name, 0];
      else if (section === 'fonts' && name === 'font') count++;
      else if (section === 'fonts' && name === 'strike' && !isOff(attributes.val)) fonts.add(count - 1);
      else if (section === 'cellXfs' && name === 'xf' && fonts.has(Number(attributes.fontId ?? 0)))
        struck.add(String(count++));
      else if (section === 'cellXfs' && name === 'xf') count++;
    });
    parser.on('closetag', ({ name }) => {
      if (localName(name) === section) section = '';
    });
  });
  return struck;
}
