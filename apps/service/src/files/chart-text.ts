import { SSF } from '@e965/xlsx';
import { cellText } from '@varnok/desktop/shared/cell-text';
import { isOff, localName, parseMarkup, type Relation } from './office-package';
import { wordsOf } from './office-words';

/** Between the first days of the two kinds of workbooks. */
const DAYS_TO_1904 = 1462;

/** The words of a document's charts and diagrams, by the ids of their relations. */
export const drawnWords = (related: readonly Relation[], parts: ReadonlyMap<string, string>) => (relation: string) => {
  const { type, part = '' } = related.find(({ id }) => id === relation) ?? {};
  const markup = parts.get(part) ?? '';
  const words = type === 'chart' ? chartText(markup) : type === 'diagramData' ? wordsOf(markup) : '';
  return words && `${type === 'chart' ? 'Chart' : 'Diagram'}: ${words}`;
};

/** By place: an empty cell has none. */
type Points = Map<number, string>;
/** What is told of a series, by the elements that hold it. */
const TOLD = { tx: 'tx', cat: 'cat', xVal: 'cat', val: 'val', yVal: 'val' } as const;
const isTold = (element: string): element is keyof typeof TOLD => Object.hasOwn(TOLD, element);

/** Titles of a chart, then each series as "Sales: 1st Qtr 8.2, 2nd Qtr 3.2". */
export function chartText(xml: string): string {
  const titles: string[] = [];
  const series: { tx: Points; cat: Points; val: Points }[] = [];
  let open: (typeof series)[number] | undefined;
  let into: Points | undefined;
  let place = 0;
  let element = '';
  /** Of numbers; dates are days since the first one of the workbook. */
  let format = '';
  let firstDay = 0;
  parseMarkup(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      element = localName(full);
      if (element === 'ser') {
        open = { tx: new Map(), cat: new Map(), val: new Map() };
        series.push(open);
      } else if (isTold(element)) {
        into = open?.[TOLD[element]];
        format = '';
      } else if (element === 'pt') place = Number(attributes.idx);
      else if (element === 'date1904' && !isOff(attributes.val)) firstDay = DAYS_TO_1904;
    });
    parser.on('text', (text) => {
      // Labels that somebody wrote are no names of a series.
      if (element === 'formatCode') format = text;
      else if (element === 't' || (element === 'v' && !open)) titles.push(text.trim());
      else if (element === 'v' && into) {
        const word = SSF.is_date(format) ? dateOf(Number(text), format, firstDay) : text.trim();
        // Categories may have several levels.
        into.set(place, [into.get(place), word].filter(Boolean).join(' '));
      }
    });
    parser.on('closetag', ({ name: full }) => {
      element = '';
      const name = localName(full);
      if (name === 'ser') open = undefined;
      if (isTold(name)) into = undefined;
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

/** Lengths of time, as "[h]:mm", begin on no day. */
const dateOf = (days: number, format: string, firstDay: number) =>
  cellText({ t: 'n', v: /\[[hms]+\]/i.test(format) ? days : days + firstDay, z: format });
