import { type CellObject, read, utils } from '@e965/xlsx';
import type { DocumentText } from '@varnok/common/document-reader';
import { plainArchive } from '@varnok/desktop/shared/bounded-archive';
import { cellText } from '@varnok/desktop/shared/cell-text';
import { formulaNotes, placesOf } from './formula-notes';
import { wordsOf } from './office-words';
import { struckCells } from './struck-cells';

/** More empty cells in a row than this are told by the name of the next one. */
const MOST_EMPTY = 50;

/** The sheets of a workbook as rows with commas. Only cells that exist cost time: a range may name a million rows. */
export function sheetText(bytes: Uint8Array): DocumentText {
  const archive = plainArchive(bytes);
  const book = read(archive, {
    dense: true,
    cellDates: true,
    cellHTML: false,
    cellNF: true,
    sheetStubs: true,
  });
  const struck = struckCells(archive);
  const tables = book.SheetNames.flatMap((name) => {
    const lines: string[] = [];
    const comments: string[] = [];
    const rows: (CellObject[] | undefined)[] = book.Sheets[name]?.['!data'] ?? [];
    const formulas = formulaNotes(rows);
    let next = 0;
    for (const row of placesOf(rows)) {
      const line = rowText(rows[row] ?? [], row, { comments, formulas, struck: struck.get(name) });
      if (!line) continue;
      // Formulas and comments name cells, and whoever counts lines would take the wrong ones.
      lines.push(row === next ? line : `(${utils.encode_cell({ r: row, c: 0 })}) ${line}`);
      next = row + 1;
    }
    if (comments.length > 0) lines.push('', 'Comments:', ...comments);
    return lines.length > 0 ? [`[Sheet “${name}”]\n${lines.join('\n')}`] : [];
  });
  return { text: tables.join('\n\n') };
}

/** Of one sheet, by the names of its cells. */
interface Surroundings {
  /** Gets what is remarked on the cells. */
  comments: string[];
  formulas: ReadonlyMap<string, string>;
  struck: ReadonlySet<string> | undefined;
}

function rowText(cells: readonly CellObject[], row: number, { comments, formulas, struck }: Surroundings): string {
  let line = '';
  let next = 0;
  for (const column of placesOf(cells)) {
    const cell = cells[column];
    if (!cell) continue;
    const place = utils.encode_cell({ r: row, c: column });
    for (const { a: author, t: said } of cell.c ?? []) {
      // Some programs write the author into the text too.
      const name = author && !said.startsWith(`${author}:`) ? `${author}: ` : '';
      comments.push(`${place}, ${name}${said.trim()}`);
    }
    const plain = cellText(cell);
    const value = plain && struck?.has(place) ? `~~${plain}~~` : partlyStruck(cell) || plain;
    const text = [value, formulas.get(place)].filter(Boolean).join(' ');
    if (!text) continue;
    const empty = column - next;
    line += empty > MOST_EMPTY ? `(${place}) ` : ','.repeat(empty);
    line += `${/[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text},`;
    next = column + 1;
  }
  return line.slice(0, -1);
}

/** Only some of its words may be crossed out; they have a markup of their own. */
const partlyStruck = ({ r: markup }: CellObject): string =>
  typeof markup === 'string' && markup.includes('strike') ? wordsOf(`<p>${markup}</p>`) : '';
