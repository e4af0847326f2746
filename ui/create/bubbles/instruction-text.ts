import type { BulgingShape, Size } from '../scene/bubble-shape';
import { paintBubbleSurface } from './paint-surface';

const FONT = '450 14px Manrope';
const LINE = 20;
/** Around the text, on each side. */
const PADDING = 20;
/** In the bubble at rest. */
const RESTING_LINES = 5;
/** A text of so many characters takes all the room there is. */
const LONG = 3000;
const NARROWEST = 156;
const LOWEST = 176;
const LARGEST = 360;
const WIDTHS = [208, 272, 336, 360];

export const EMPTY_INSTRUCTION = 'Write an instruction';

/** Whole characters as people see them: an emoji may be many letters to a computer. */
const characters = new Intl.Segmenter('en', { granularity: 'grapheme' });

/** A line up to where its last word begins, which can stand on the next one: after a blank or a dash, or before a long dash. */
const TO_LAST_WORD = /^.+(?:(?<= )|(?<=[-–—?…])(?=\p{L})|(?<=[\p{L}\p{N}]-)(?=\p{N})|(?<=[\p{L}\p{N}])(?=—))/su;

/** The width that a character adds to a line, in the instruction's font: letters lie closer to some than to others. */
export type Widths = (character: string, before: string) => number;

export function measuredWidths(): Widths {
  const context = document.createElement('canvas').getContext('2d');
  const known = new Map<string, number>();
  if (context) context.font = FONT;
  const widthOf = (text: string) => {
    let width = known.get(text);
    if (width === undefined) known.set(text, (width = context?.measureText(text).width ?? 0));
    return width;
  };
  return (character, before) => widthOf(before + character) - widthOf(before);
}

/** Breaks a text at blanks, or anywhere when a word is too long: as the field breaks it in which it is written. */
export function wrapLines(text: string, widthOf: Widths, most: number, mostLines = Infinity): string[] {
  const lines: string[] = [];
  let line = '';
  let width = 0;
  let before = '';
  /** A blank didn't fit any more. It and those after it take no room; the next word begins a line. */
  let isFull = false;
  const begin = (next: string) => {
    lines.push(line);
    line = '';
    width = 0;
    before = '';
    isFull = false;
    for (const { segment } of characters.segment(next)) append(segment);
  };
  const append = (character: string) => {
    width += widthOf(character, before);
    line += character;
    before = character;
  };
  for (const { segment } of characters.segment(text)) {
    if (lines.length >= mostLines) return lines;
    if (segment === '\n' || segment === '\r\n') {
      begin('');
      continue;
    }
    if (isFull && segment !== ' ') begin('');
    isFull ||= segment === ' ' && line !== '' && width + widthOf(segment, before) > most;
    if (isFull) continue;
    if (line && width + widthOf(segment, before) > most) {
      const kept = TO_LAST_WORD.exec(line + segment)?.[0] ?? line;
      const rest = line.slice(kept.length);
      line = kept.trimEnd();
      begin(rest);
    }
    append(segment);
  }
  if (lines.length < mostLines) lines.push(line);
  return lines;
}

/** The size in which a text looks best: of little area, not lopsided, with nothing cut off. */
export function instructionSize(text: string, widthOf: Widths): Size {
  if (!text) return { width: NARROWEST, height: LOWEST };
  if (text.length > LONG) return { width: LARGEST, height: LARGEST };
  const rate = (width: number) => {
    const needed = wrapLines(text, widthOf, width - 2 * PADDING).length * LINE + 2 * PADDING;
    const height = Math.min(LARGEST, Math.max(LOWEST, needed));
    const area = width * height * (1 + 0.2 * Math.log(width / height) ** 2);
    return { width, height, score: area + Math.max(0, needed - height) * width * 8 };
  };
  let best = rate(NARROWEST);
  const consider = (widths: readonly number[]) => {
    for (const option of widths.map(rate)) if (option.score < best.score) best = option;
  };
  consider(WIDTHS);
  consider([best.width - 16, best.width + 16].filter((width) => width >= NARROWEST && width <= LARGEST));
  return { width: best.width, height: best.height };
}

/** Colours of written and of missing text, and of what is cleared around its letters. */
export const instructionInk = (light: boolean, isEmpty: boolean): InstructionInk =>
  light
    ? { ink: isEmpty ? '#686868' : '#202020', ground: '#f7f7f7' }
    : { ink: isEmpty ? '#b8b8b8' : '#ededed', ground: '#1b1b1b' };

const sheet = document.createElement('canvas');
/** Drawn at one pixel a pixel, the differently swollen lines would differ in weight. */
const FINENESS = 2;

interface InstructionInk {
  ink: string;
  /** Around each letter: the dots of the ground would read as full stops. */
  ground: string;
}

/** Units inside the outline in which what is painted fades. */
const FADES = 8;
const CAPITAL = 10;

/** The width of a round bubble that a line has, its baseline so far below the middle: above and below there is less. */
function roomAt(baseline: number, { halfHeight }: BulgingShape): number {
  const far = Math.max(baseline, CAPITAL - baseline);
  return 2 * Math.sqrt(Math.max(0, (halfHeight - FADES) ** 2 - far ** 2));
}

/** Paints a text into its bubble: centred and slightly swollen at rest, even and from the left when grown. */
export function paintInstruction(
  canvas: HTMLCanvasElement,
  text: string,
  shape: BulgingShape,
  { growth, zoom, widthOf, ink, ground }: InstructionInk & { growth: number; zoom: number; widthOf: Widths },
): void {
  const width = (shape.halfWidth + PADDING) * 2;
  const height = (shape.halfHeight + PADDING) * 2;
  const context = sheet.getContext('2d');
  if (!context) return;
  // Setting the size also clears it.
  sheet.width = Math.ceil(width * FINENESS);
  sheet.height = Math.ceil(height * FINENESS);
  context.scale(FINENESS, FINENESS);
  context.font = FONT;
  context.fillStyle = ink;
  context.strokeStyle = ground;
  context.lineJoin = 'round';
  context.lineWidth = 7;
  const isFromRight = /^[^\p{L}]*[\p{Script=Arabic}\p{Script=Hebrew}]/u.test(text);
  context.direction = isFromRight ? 'rtl' : 'ltr';
  context.textAlign = 'left';

  const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = context.measureText('Mg');
  const most = Math.max(1, Math.ceil((height - 60) / LINE));
  const lines = wrapLines(text, widthOf, width - 4 * PADDING, most + 1);
  const resting = Math.min(lines.length, RESTING_LINES);
  const top = (height - resting * LINE) / 2;
  const first = top + (2 * PADDING - top) * growth + (LINE - ascent - descent) / 2 + ascent;
  for (const [at, line] of lines.slice(0, most).entries()) {
    const baseline = first + at * LINE;
    const swell = 1 + (1 - growth) * 0.08 * Math.max(0, 1 - ((baseline - height / 2) / (0.45 * height)) ** 2);
    const setSize = (size: number) => (context.font = FONT.replace('14px', `${14 * size}px`));
    setSize(swell);
    const fitting = roomAt(baseline - height / 2, shape) / context.measureText(line).width;
    if (fitting < 1) setSize(swell * (growth + (1 - growth) * fitting));
    const length = context.measureText(line).width;
    const middle = (width - length) / 2;
    const edge = isFromRight ? width - 2 * PADDING - length : 2 * PADDING;
    const left = middle + (edge - middle) * growth;
    context.globalAlpha = at < resting ? 1 : growth;
    context.strokeText(line, left, baseline);
    context.fillText(line, left, baseline);
  }
  paintBubbleSurface(canvas, sheet, shape, { zoom, fit: 0 });
}
