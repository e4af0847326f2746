import { localName, parseMarkup } from './office-package';

/** By place: an empty cell has none. */
type Points = Map<number, string>;

/** Titles of a chart, then each series as "Sales: 1st Qtr 8.2, 2nd Qtr 3.2". */
export function chartText(xml: string): string {
  const titles: string[] = [];
  const series: { tx: Points; cat: Points; val: Points }[] = [];
  let open: (typeof series)[number] | undefined;
  let into: Points | undefined;
  let place = 0;
  let element = '';
  parseMarkup(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      element = localName(full);
      if (element === 'ser') {
        open = { tx: new Map(), cat: new Map(), val: new Map() };
        series.push(open);
      } else if (element === 'tx') into = open?.tx;
      else if (element === 'cat' || element === 'xVal') into = open?.cat;
      else if (element === 'val' || element === 'yVal') into = open?.val;
      else if (element === 'pt') place = Number(attributes.idx);
    });
    parser.on('text', (text) => {
      // Labels that somebody wrote are no names of a series.
      if (element === 't' || (element === 'v' && !into)) titles.push(text.trim());
      // Categories may have several levels.
      else if (element === 'v') into?.set(place, [into.get(place), text.trim()].filter(Boolean).join(' '));
    });
    parser.on('closetag', ({ name: full }) => {
      element = '';
      const name = localName(full);
      if (name === 'ser') open = undefined;
      if (['tx', 'cat', 'xVal', 'val', 'yVal'].includes(name)) into = undefined;
    });
  });
  const lines = series.map(({ tx, cat, val }) => {
    const points = [...val].map(([at, value]) => [cat.get(at), rounded(value)].filter(Boolean).join(' '));
    return [[...tx.values()].join(' '), points.join(', ')].filter(Boolean).join(': ');
  });
  return [titles.join(' '), ...lines].filter(Boolean).join('\n');
}

/** Kept with all digits of the machine: 8.1999999999999993. */
const rounded = (value: string) =>
  Number.isFinite(Number(value)) ? String(Number(Number(value).toPrecision(15))) : value;
