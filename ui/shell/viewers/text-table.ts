/** A table written as text. Only its rows are looked up at first; cells are read when they are asked for. */
export interface TextTable {
  rows: number;
  columns: number;
  /** The cells of a row. */
  row: (index: number) => string[];
}

const QUOTE = 34;
const LINE_FEED = 10;
const RETURN = 13;
const DELIMITERS = [',', ';', '\t', '|'];

/** Without a delimiter it is the sign that stands most often in the first line. */
export function readTextTable(whole: string, delimiter?: string): TextTable {
  const text = whole.startsWith('\ufeff') ? whole.slice(1) : whole;
  // Some programs say in a first line of its own what parts the cells.
  const [named = '', told] = /^sep=(.)\r?\n/i.exec(text) ?? [];
  const sign = delimiter ?? told ?? guessDelimiter(text);
  const code = sign.charCodeAt(0);
  const starts = findRows(text, named.length, code);
  return {
    rows: starts.rows.length - 1,
    columns: starts.columns,
    row: (index) => {
      const [from, to] = [starts.rows[index], starts.rows[index + 1]];
      return from === undefined || to === undefined ? [] : readCells(text.slice(from, to), code);
    },
  };
}

function guessDelimiter(text: string): string {
  const line = (/^[^\r\n]*/.exec(text.slice(0, 10_000))?.[0] ?? '').replace(/"[^"]*"/g, '');
  const counts = DELIMITERS.map((sign) => line.split(sign).length);
  return DELIMITERS[counts.indexOf(Math.max(...counts))] ?? ',';
}

/** Where each row begins, and after them where the last one ends. */
function findRows(text: string, from: number, delimiter: number): { rows: number[]; columns: number } {
  const rows = [from];
  let most = 0;
  let columns = 1;
  let isCellStart = true;
  for (let at = from; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    if (code === QUOTE && isCellStart) at = endOfQuoted(text, at);
    isCellStart = code === delimiter;
    if (isCellStart) columns += 1;
    else if (code === LINE_FEED || code === RETURN) {
      if (code === RETURN && text.charCodeAt(at + 1) === LINE_FEED) at += 1;
      rows.push(at + 1);
      most = Math.max(most, columns);
      columns = 1;
      isCellStart = true;
    }
  }
  // A line end after the last row begins no other one.
  if (rows.at(-1) !== text.length) {
    rows.push(text.length);
    most = Math.max(most, columns);
  }
  return { rows, columns: most };
}

/** Where a quoted part is closed; two quotes within it are one that belongs to the text. */
function endOfQuoted(text: string, start: number): number {
  let at = text.indexOf('"', start + 1);
  while (at >= 0 && text.charCodeAt(at + 1) === QUOTE) at = text.indexOf('"', at + 2);
  return at < 0 ? text.length : at;
}

function readCells(row: string, delimiter: number): string[] {
  const line = row.replace(/\r?\n$|\r$/, '');
  const cells: string[] = [];
  let start = 0;
  while (start <= line.length) {
    const isQuoted = line.charCodeAt(start) === QUOTE;
    const closing = isQuoted ? endOfQuoted(line, start) : start - 1;
    let end = line.indexOf(String.fromCharCode(delimiter), closing + 1);
    if (end < 0) end = line.length;
    // What follows a closing quote belongs to the cell, too.
    const quoted = isQuoted ? line.slice(start + 1, closing).replaceAll('""', '"') : '';
    cells.push(quoted + line.slice(closing + 1, end));
    start = end + 1;
  }
  return cells;
}
