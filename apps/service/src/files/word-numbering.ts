/*
 * Works out the sign before each paragraph of a Word document from its parts for numbering and
 * styles. Both parts are read once into maps; the function that comes back then keeps count from
 * paragraph to paragraph. It therefore has to be called once for each paragraph and in the order
 * of the document, since every call for a numbered one moves its list on. Lists take their levels
 * from shared definitions, and lists with the same definition also share their numbers.
 */
import { localName, parseMarkup } from './office-package';

/** What stands before the words of a paragraph: signs of headings, numbers and points of lists. */
export type ParagraphSigns = (paragraph: { style?: string; list?: string; level?: string }) => string;

interface Level {
  start: number;
  format: string;
  /** Such as "%1.%2": the numbers of this and outer levels. */
  text: string;
  /** All its numbers are written as 1, 2, 3. */
  isLegal: boolean;
}
/**
 * A list or level left undefined is looked for in the parent; "0" is a value of its own and ends
 * that search.
 */
interface Style {
  name: string;
  parent?: string;
  list?: string;
  level?: string;
}

const INDENT = '  ';
const MOST_LEVELS = 9;

/** Counts as the program does that shows the document. `numbering` and `styles` are two of its parts. */
export function paragraphSigns(numbering: string, styles: string): ParagraphSigns {
  const lists = readLists(numbering);
  const known = readStyles(styles);
  /** Numbers reached, by the definition that lists share. */
  const counts = new Map<string, number[]>();
  // Pairs of list and level that have occurred, so that a list's own start is applied once and not
  // at each paragraph.
  const begun = new Set<string>();

  const styleValue = (id: string | undefined, member: 'list' | 'level'): string | undefined => {
    let style = known.get(id ?? '');
    // The limit ends the search when styles are based on each other in a circle.
    for (let depth = 0; style && depth < 20; depth++) {
      if (style[member] !== undefined) return style[member];
      style = known.get(style.parent ?? '');
    }
    return undefined;
  };

  return ({ style, list = styleValue(style, 'list'), level: given }) => {
    // The style's name decides, or its id if it has no entry: "heading 2" and "Heading2" both give
    // "## ". Deeper headings than six get no such sign.
    const [, heading] = /^heading\s?([1-6])$/i.exec(known.get(style ?? '')?.name ?? style ?? '') ?? [];
    const title = heading ? `${'#'.repeat(Number(heading))} ` : '';
    // List "0" takes a paragraph out of the list that its style would give it.
    if (list === undefined || list === '0') return title;
    const found = lists.get(list);
    // The paragraph's own level comes first, then that of its style, then the level that the list
    // ties to this style. What is no number becomes 0, and 8 is the highest.
    const at = Math.min(
      Number(given ?? styleValue(style, 'level') ?? found?.levelOf.get(style ?? '') ?? 0) || 0,
      MOST_LEVELS - 1,
    );
    const indent = title || INDENT.repeat(at);
    const level = found?.levels[at];
    if (!found || !level) return `${indent}- `;
    // Found by the shared definition, so a second list that uses it counts on where the first one
    // stopped.
    const numbers = counts.get(found.shared) ?? [];
    counts.set(found.shared, numbers);
    const restart = found.restarts.get(at);
    // One less than wanted, because the next step adds one: a start of 5 puts 4 here and the
    // paragraph gets 5.
    if (restart !== undefined && !begun.has(`${list} ${at}`)) numbers[at] = restart - 1;
    begun.add(`${list} ${at}`);
    numbers[at] = (numbers[at] ?? level.start - 1) + 1;
    // Forgets the deeper levels, so they begin anew: after [2, 3], a paragraph on the outermost
    // level leaves [3], and the next one below it makes [3, 1].
    numbers.length = at + 1;
    if (level.format === 'bullet') return `${indent}- `;
    // With the numbers [3, 1], "%1.%2" becomes "3.1". If the outer level counts in capital Roman
    // numerals it is "III.1", unless this level is legal.
    const label = level.text.replace(/%(\d)/g, (_, digit: string) => {
      const place = Number(digit) - 1;
      const outer = found.levels[place];
      // One that was left out counts as begun.
      const number = (numbers[place] ??= outer?.start ?? 1);
      return numberAs(number, level.isLegal ? 'decimal' : (outer?.format ?? 'decimal'));
    });
    return label.trim() && level.format !== 'none' ? `${indent}${label.trim()} ` : indent;
  };
}

interface List {
  shared: string;
  levels: Level[];
  /** Levels that are chosen by a paragraph's style. */
  levelOf: Map<string, number>;
  /**
   * Starts that a list sets for itself, by level; they replace the level's own start the first
   * time it occurs.
   */
  restarts: Map<number, number>;
  /** It has no levels of its own, but those of the style with this name. */
  link?: string;
}

/**
 * Goes through the part once and resolves each list as soon as its reference is met. This relies
 * on the shared definitions standing before the lists; a list whose definition isn't known by then
 * has only the levels it brings itself, and its other paragraphs get a plain point.
 */
function readLists(xml: string): Map<string, List> {
  const shared = new Map<string, List>();
  /** Definitions that others refer to, by the name of their style. */
  const named = new Map<string, List>();
  const lists = new Map<string, List>();
  let open: List | undefined;
  let level: Level | undefined;
  let place = 0;
  /** Within a list that changes something of the shared definition. */
  let isOwn = false;
  parseMarkup(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      const name = localName(full);
      const value = String(attributes['w:val'] ?? '');
      if (name === 'abstractNum') {
        const id = String(attributes['w:abstractNumId']);
        open = { shared: id, levels: [], levelOf: new Map(), restarts: new Map() };
        shared.set(id, open);
      } else if (name === 'num') {
        isOwn = true;
        open = { shared: '', levels: [], levelOf: new Map(), restarts: new Map() };
        lists.set(String(attributes['w:numId']), open);
      } else if (!open) return;
      else if (name === 'styleLink') named.set(value, open);
      else if (name === 'numStyleLink') open.link = value;
      else if (name === 'abstractNumId' && isOwn) {
        const given = shared.get(value);
        const base = named.get(given?.link ?? '') ?? given;
        // The array is copied because a list may replace single levels, which must not change the
        // definition for the others.
        if (base) Object.assign(open, { shared: base.shared, levels: [...base.levels], levelOf: base.levelOf });
      } else if (name === 'lvlOverride') place = Number(attributes['w:ilvl']);
      else if (name === 'startOverride') open.restarts.set(place, Number(value));
      else if (name === 'lvl') {
        place = Number(attributes['w:ilvl']);
        level = { start: 1, format: 'decimal', text: '', isLegal: false };
        open.levels[place] = level;
      } else if (!level) return;
      else if (name === 'start') level.start = Number(value);
      else if (name === 'numFmt') level.format = value;
      else if (name === 'lvlText') level.text = value;
      else if (name === 'isLgl') level.isLegal = value !== '0' && value !== 'false';
      else if (name === 'pStyle') open.levelOf.set(value, place);
    });
    parser.on('closetag', ({ name: full }) => {
      if (localName(full) === 'lvl') level = undefined;
    });
  });
  return lists;
}

function readStyles(xml: string): Map<string, Style> {
  const styles = new Map<string, Style>();
  let style: Style | undefined;
  parseMarkup(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      const name = localName(full);
      const value = String(attributes['w:val'] ?? '');
      if (name === 'style') {
        style = { name: '' };
        // Entered while still empty; the elements that follow fill the same object.
        styles.set(String(attributes['w:styleId']), style);
      } else if (!style) return;
      else if (name === 'name') style.name = value;
      else if (name === 'basedOn') style.parent = value;
      else if (name === 'numId') style.list = value;
      else if (name === 'ilvl') style.level = value;
    });
  });
  return styles;
}

/**
 * From large to small with the pairs such as "cm" in between, so that taking the largest that fits
 * gives the usual form: 1994 becomes "mcmxciv".
 */
const ROMAN: [string, number][] = [
  ['m', 1000],
  ['cm', 900],
  ['d', 500],
  ['cd', 400],
  ['c', 100],
  ['xc', 90],
  ['l', 50],
  ['xl', 40],
  ['x', 10],
  ['ix', 9],
  ['v', 5],
  ['iv', 4],
  ['i', 1],
];

/**
 * A format that isn't listed is written as a plain decimal number.
 */
export function numberAs(number: number, format: string): string {
  switch (format) {
    case 'decimalZero':
      return String(number).padStart(2, '0');
    case 'lowerRoman':
      return romanOf(number);
    case 'upperRoman':
      return romanOf(number).toUpperCase();
    case 'lowerLetter':
      return letterOf(number);
    case 'upperLetter':
      return letterOf(number).toUpperCase();
    case 'none':
      return '';
    default:
      return String(number);
  }
}

function romanOf(number: number): string {
  // The cap bounds the length of the text, as a document may state any start. Zero and less give
  // no sign at all.
  let [left, text] = [Math.min(number, 5000), ''];
  for (const [sign, worth] of ROMAN) {
    for (; left >= worth; left -= worth) text += sign;
  }
  return text;
}

/** After z comes aa, then bb. */
function letterOf(number: number): string {
  // 27 is place 26, the letter a written twice; 28 gives "bb". Numbers below 1 count as 1, and
  // nine letters are the most.
  const place = Math.max(0, number - 1);
  return String.fromCharCode(97 + (place % 26)).repeat(Math.min(Math.floor(place / 26) + 1, 9));
}
