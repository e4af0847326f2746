import { createHash } from 'node:crypto';
import { html, type Markup } from '@varnok/common/markup';
import type { Size } from './picture-size';

/* What stands in for a model's picture: the words that asked for it, on colours of their own. */

/** Width of an average letter, of its height. */
const LETTER = 0.52;
const MOST_LINES = 7;
/** From one line to the next, of a letter's height. */
const LINE = 1.3;

const svg = ({ width, height }: Size, content: Markup | Markup[]) =>
  Buffer.from(
    html`<svg xmlns="http://www.w3.org/2000/svg" width="${String(width)}" height="${String(height)}">${joined(content)}</svg>`
      .markup,
  );
const joined = (content: Markup | Markup[]): Markup =>
  Array.isArray(content) ? { markup: content.map(({ markup }) => markup).join('') } : content;

/** Soft colours that are the same whenever the same words are asked for. */
export function colours(words: string, size: Size): Buffer {
  const [first = 0, second = 0, third = 0] = createHash('sha256').update(words).digest();
  const hue = (first / 256) * 360;
  const tone = (turn: number, light: number) => `hsl(${Math.round(hue + turn) % 360}, 46%, ${light}%)`;
  const glow = (id: string, x: number, y: number, colour: string) =>
    html`<radialGradient id="${id}" cx="${String(x)}" cy="${String(y)}" r="0.75"
      ><stop offset="0" stop-color="${colour}"/><stop offset="1" stop-color="${colour}" stop-opacity="0"/></radialGradient
    >`;
  return svg(size, [
    html`<defs>${joined([
      glow('a', 0.1 + second / 640, 0.12, tone(38, 62)),
      glow('b', 0.9 - third / 640, 0.95, tone(-42, 48)),
    ])}</defs>`,
    html`<rect width="100%" height="100%" fill="${tone(0, 34)}"/>`,
    html`<rect width="100%" height="100%" fill="url(#a)"/><rect width="100%" height="100%" fill="url(#b)"/>`,
  ]);
}

/**
 * The words, and in small letters what made this picture: in the middle, or in a strip
 * along the lower edge when there is something to see.
 */
export function captions(words: string, note: string, size: Size, place: 'middle' | 'below'): Buffer {
  const { width, height } = size;
  const shorter = Math.min(width, height);
  const small = Math.max(11, shorter / 34);
  const isBelow = place === 'below';
  let letter = isBelow ? small * 1.3 : shorter / 11;
  const lettersOf = () => (width * 0.8) / (letter * LETTER);
  let lines = wrap(words, lettersOf(), isBelow ? 2 : MOST_LINES);
  while (!isBelow && lines.length * letter * LINE > height * 0.62 && letter > small) {
    letter *= 0.9;
    lines = wrap(words, lettersOf(), MOST_LINES);
  }
  const block = lines.length * letter * LINE;
  const strip = block + small * 2.8;
  const top = (isBelow ? height - strip + small * 0.6 : (height - block) / 2) + letter;
  const line = (text: string, y: number, pixels: number, weight: string) =>
    html`<text x="50%" y="${y.toFixed(1)}" font-size="${pixels.toFixed(1)}" font-weight="${weight}">${text}</text>`;
  const ground = html`<rect y="${(height - strip).toFixed(1)}" width="100%" height="100%" fill="#15181c"/>`;
  return svg(size, [
    ...(isBelow ? [ground] : []),
    html`<g fill="#fff" stroke="#000" stroke-opacity="0.45" stroke-width="${(small / 5).toFixed(1)}" paint-order="stroke"
      stroke-linejoin="round" text-anchor="middle" font-family="Inter, Helvetica, Arial, sans-serif">${joined([
        ...lines.map((text, index) => line(text, top + index * letter * LINE, letter, '600')),
        line(note, height - small * 0.9, small, '400'),
      ])}</g>`,
  ]);
}

/** Lines of at most so many letters; what doesn't fit ends in "…". */
export function wrap(text: string, letters: number, mostLines: number): string[] {
  const most = Math.max(4, Math.floor(letters));
  const lines: string[] = [];
  for (const word of text.split(/\s+/).filter(Boolean)) {
    const last = lines.at(-1);
    if (last !== undefined && last.length + 1 + word.length <= most) lines[lines.length - 1] = `${last} ${word}`;
    else for (let start = 0; start < word.length; start += most) lines.push(word.slice(start, start + most));
    if (lines.length > mostLines) break;
  }
  if (lines.length <= mostLines) return lines;
  return lines.slice(0, mostLines).map((line, index) => (index < mostLines - 1 ? line : `${line.slice(0, most - 1)}…`));
}
