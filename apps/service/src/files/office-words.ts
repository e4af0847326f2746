import { createMarkedText } from './marked-text';
import { isOff, localName, parseMarkup } from './office-package';
import { symbolOf } from './symbols';
import type { ParagraphSigns } from './word-numbering';

export const PICTURES_LEFT_OUT = { warning: 'Its pictures are left out, only the text is read.' };

/** Said twice, or no longer said: the same box for older programs, old formats. */
const PASSED_OVER = new Set(['Fallback', 'pPrChange', 'rPrChange']);

/** What a tracked change did with the words, table row or cell that it is about. */
const CHANGES = new Map([
  ['ins', 'inserted'],
  ['del', 'deleted'],
  ['moveFrom', 'moved away'],
  ['moveTo', 'moved here'],
  ['cellIns', 'inserted'],
  ['cellDel', 'deleted'],
]);
const GONE = /^(deleted|moved away)/;

/** A paragraph that is open; a text box may hold further ones in the middle of its words. */
interface Paragraph {
  style?: string;
  list?: string;
  level?: string;
  /** It was deleted or moved away, and only its traces are left. */
  isGone?: boolean;
  /** What stands before its first word. */
  sign: string;
}

/** Such as "fi" as one sign, in words copied from something typeset: nobody would find them. */
const JOINED_LETTERS = /[ﬀ-ﬆ]/g;
const LONGEST_SUBJECT = 200;

interface Surroundings {
  signOf?: ParagraphSigns;
  /** Gets the words that comments are about, by the ids of those, and the comments take them from there. */
  subjects?: Map<string, string>;
  /** The words of a chart or diagram, by the id of its relation. */
  drawn?: (relation: string) => string;
}

/** Paragraphs as lines; headings, list points and the cells of tables are told apart. */
export function wordsOf(
  xml: string,
  { signOf = () => '', subjects = new Map(), drawn = () => '' }: Surroundings = {},
): string {
  const out = createMarkedText();
  /** Ids of the comments whose subject is being read. */
  const commented = new Set<string>();
  /** An old check box that is open. */
  let isTicked: boolean | undefined;
  const paragraphs: Paragraph[] = [];
  let isText = false;
  /** Whether the words that are read are crossed out. */
  let isStruck = false;
  /** The tracked change that holds for each open element which may have one; the innermost counts. */
  const changes: string[] = [];
  /** Cells that are open. */
  let cells = 0;
  let passing = 0;
  /** Within the settings of a paragraph. */
  let isSettling = false;
  /** Within those of a table's row or cell, whose changes are about all that is in it. */
  let isSettlingTable = false;
  const gather = (text: string) => {
    for (const id of commented) {
      const subject = (subjects.get(id) ?? '') + text;
      subjects.set(id, subject.slice(0, LONGEST_SUBJECT));
      // Comments on a whole document would cost time with each of its words.
      if (subject.length >= LONGEST_SUBJECT) commented.delete(id);
    }
  };
  const say = (text: string) => {
    const paragraph = paragraphs.at(-1);
    if (paragraph?.sign) out.add(paragraph.sign);
    if (paragraph) paragraph.sign = '';
    const change = changes.at(-1) ?? '';
    out.say(text, change, isStruck);
    if (!GONE.test(change)) gather(text);
  };
  parseMarkup(xml, (parser) => {
    parser.on('opentag', ({ name: full, attributes }) => {
      const name = localName(full);
      const paragraph = paragraphs.at(-1);
      const value = String(attributes['w:val']);
      if (paragraph && passing === 0 && isSettling && (name === 'del' || name === 'moveFrom')) paragraph.isGone = true;
      if (PASSED_OVER.has(name)) passing++;
      if (passing > 0) return;
      const change = CHANGES.get(name);
      if (change) {
        const author = attributes['w:author'];
        const told = author ? `${change} by ${author}` : change;
        if (isSettlingTable) changes[changes.length - 1] = told;
        else changes.push(told);
      } else if (name === 'tr' || name === 'tc') changes.push(changes.at(-1) ?? '');
      else if (name === 'trPr' || name === 'tcPr') isSettlingTable = true;
      if (name === 'p') paragraphs.push({ sign: '' });
      else if (name === 'pPr') isSettling = true;
      else if (name === 't' || name === 'delText') isText = true;
      else if (name === 'tab' && !isSettling) say('\t');
      else if (name === 'br' || name === 'cr') out.add('\n');
      else if (name === 'noBreakHyphen') say('-');
      else if (name === 'sym' && attributes['w:char'])
        say(symbolOf(String(attributes['w:font']), String(attributes['w:char'])));
      else if (name === 'r') isStruck = false;
      // Slides have an attribute for it.
      else if (name === 'rPr') isStruck = /^(sng|dbl)Strike$/.test(String(attributes.strike));
      else if ((name === 'strike' || name === 'dstrike') && !isSettling)
        isStruck ||= !isOff(attributes['w:val'] ?? attributes.val);
      else if (name === 'chart' || name === 'relIds') {
        const words = drawn(String(attributes['r:id'] ?? attributes['r:dm']));
        if (words) say(`\n${words}\n`);
      } else if (name === 'tc') cells++;
      else if (name === 'commentRangeStart') commented.add(String(attributes['w:id']));
      else if (name === 'commentRangeEnd') commented.delete(String(attributes['w:id']));
      else if (name === 'comment' && attributes['w:author']) {
        const subject = subjects.get(String(attributes['w:id']))?.trim();
        out.add(`${attributes['w:author']}${subject ? ` on “${subject}”` : ''}: `);
      } else if (name === 'checkBox') isTicked = false;
      else if (isTicked !== undefined && (name === 'checked' || name === 'default')) isTicked = !isOff(value);
      else if (!paragraph) return;
      else if (name === 'pStyle') paragraph.style = value;
      else if (name === 'numId') paragraph.list = value;
      else if (name === 'ilvl') paragraph.level = value;
    });
    parser.on('text', (text) => {
      if (isText && passing === 0) say(text);
    });
    parser.on('closetag', ({ name: full }) => {
      const name = localName(full);
      if (PASSED_OVER.has(name)) passing--;
      if (passing > 0) return;
      const paragraph = paragraphs.at(-1);
      if (name === 'trPr' || name === 'tcPr') isSettlingTable = false;
      else if (name === 'tr' || name === 'tc' || (CHANGES.has(name) && !isSettlingTable)) changes.pop();
      if (name === 't' || name === 'delText') isText = false;
      else if (name === 'checkBox') {
        say(isTicked ? '☒' : '☐');
        isTicked = undefined;
      } else if (name === 'pPr') {
        isSettling = false;
        if (paragraph && !paragraph.isGone) paragraph.sign = signOf(paragraph);
      } else if (name === 'p') {
        out.endMarks();
        paragraphs.pop();
        gather(' ');
        // Inside a table the row is the line.
        out.add(cells > 0 ? ' ' : '\n');
      } else if (name === 'tc') {
        cells--;
        out.add('| ');
      } else if (name === 'tr') out.add('\n');
    });
  });
  return out
    .read()
    .replace(JOINED_LETTERS, (letters) => letters.normalize('NFKC'))
    .replace(/[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
