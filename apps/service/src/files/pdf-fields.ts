import type { TextItem } from 'pdfjs-dist/types/src/display/api';

/* Lies over a page of a PDF and is no part of its own words: filled fields, typed texts, notes of reviewers. */

/** What the library tells of one, as far as it is needed here. */
interface Annotation {
  subtype: string;
  /** 2 stands for hidden. */
  annotationFlags: number;
  /** Left, bottom, right, top. */
  rect: [number, number, number, number];
  /** The lines that are seen. */
  textContent?: string[];
  contentsObj?: { str: string };
  /** Corners of what is marked, eight numbers a line. */
  quadPoints?: ArrayLike<number> | null;
  fieldName?: string;
  fieldValue?: string | string[] | null;
  /** Of a list: the names that are seen, and what stands for them in the value. */
  options?: { exportValue: string; displayValue: string }[];
  /** Each letter has a box of its own. */
  comb?: boolean;
  alternativeText?: string;
  password?: boolean;
  checkBox?: boolean;
  radioButton?: boolean;
  pushButton?: boolean;
  exportValue?: string;
  buttonValue?: string;
}

const HIDDEN = 2;
/** These repeat the note they belong to, or are no words of anybody. */
const SILENT = new Set(['Link', 'Popup']);

/** One line for each, in the order in which the file has them. */
export function writtenOnPage(annotations: readonly Annotation[], words: readonly TextItem[]): string[] {
  const seen = annotations.filter(({ annotationFlags }) => (annotationFlags & HIDDEN) === 0);
  const fields = seen.filter(({ subtype }) => subtype === 'Widget');
  return seen.flatMap((each) => {
    if (each.subtype === 'Widget') {
      const value = valueOf(each);
      return value ? [`${labelOf(each, fields, words)}: ${value}`] : [];
    }
    const text = each.contentsObj?.str.trim() || each.textContent?.join('\n').trim();
    const isStruck = each.subtype === 'StrikeOut';
    if ((!text && !isStruck) || SILENT.has(each.subtype)) return [];
    if (text && each.subtype === 'FreeText') return [text];
    const marked = markedWords(each, words);
    const about = marked && ` (about “${marked}”)`;
    return [...(isStruck && marked ? [`Crossed out: “${marked}”`] : []), ...(text ? [`Comment: ${text}${about}`] : [])];
  });
}

/** What a reviewer has highlighted, underlined or struck out. */
function markedWords({ quadPoints }: Annotation, words: readonly TextItem[]): string {
  const corners = Array.from(quadPoints ?? []);
  const marked: string[] = [];
  for (let at = 0; at < corners.length; at += 8) {
    const across = corners.slice(at, at + 8).filter((_, place) => place % 2 === 0);
    const up = corners.slice(at, at + 8).filter((_, place) => place % 2 === 1);
    const isWithin = (place: number, line: number[]) => Math.min(...line) <= place && place <= Math.max(...line);
    for (const { str, width, height, transform } of words) {
      if (!isWithin(transform[5] + height / 3, up)) continue;
      for (const { 0: word, index } of str.matchAll(/\S+/g)) {
        // Letters are taken to be equally wide; the middle of a word is close enough.
        const middle = transform[4] + (width * (index + word.length / 2)) / str.length;
        if (isWithin(middle, across)) marked.push(word);
      }
    }
  }
  return marked.join(' ');
}

function valueOf(field: Annotation): string | undefined {
  const { fieldValue, exportValue, buttonValue, textContent, options = [] } = field;
  if (field.password || field.pushButton) return undefined;
  if (field.checkBox) return fieldValue === exportValue ? exportValue : undefined;
  if (field.radioButton) return fieldValue === buttonValue ? buttonValue : undefined;
  // As it is shown: an amount has its decimals there.
  const shown = fieldValue && !field.comb ? textContent?.join('\n').trim() : undefined;
  const nameOf = (value: string) => options.find((option) => option.exportValue === value)?.displayValue ?? value;
  return shown || [fieldValue ?? []].flat().map(nameOf).join(', ').trim();
}

function labelOf(field: Annotation, fields: readonly Annotation[], words: readonly TextItem[]): string {
  return field.alternativeText?.trim() || wordsBefore(field, fields, words) || field.fieldName || 'Field';
}

/** How far apart words of one label may be, in heights of their letters. */
const GAP = 2.5;

/** The words to the left of a field, up to the field before it. */
function wordsBefore({ rect }: Annotation, fields: readonly Annotation[], words: readonly TextItem[]): string {
  const [left, bottom, , top] = rect;
  const middle = (bottom + top) / 2;
  const end = Math.max(...fields.map((each) => (isBeside(each, middle) && each.rect[2] <= left ? each.rect[2] : 0)), 0);
  const line = words
    .map(({ str, width, height, transform }) => ({
      str,
      height,
      from: transform[4],
      to: transform[4] + width,
      base: transform[5],
    }))
    .filter(({ str, height, from, to, base }) => {
      const isLevel = base <= middle + height / 4 && base + height >= middle - height / 2;
      return str.trim() && isLevel && from >= end - height && to <= left + height;
    })
    .sort((a, b) => b.from - a.from);
  const label: string[] = [];
  let next = left;
  for (const { str, height, from, to } of line) {
    // Before the first word there may be more room than between two.
    if (label.length > 0 && next - to > GAP * height) break;
    label.unshift(str.trim());
    next = from;
  }
  return label.join(' ').replace(/[\s:.…_]+$/, '');
}

const isBeside = ({ rect: [, bottom, , top] }: Annotation, height: number) => bottom <= height && height <= top;
