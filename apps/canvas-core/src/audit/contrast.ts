/** Channels from 0 to 255, not rounded; `a` from 0 to 1. */
export interface RgbaColor {
  readonly r: number;
  readonly g: number;
  readonly b: number;
  readonly a: number;
}

const WHITE: RgbaColor = { r: 255, g: 255, b: 255, a: 1 };
const TRANSPARENT: RgbaColor = { r: 0, g: 0, b: 0, a: 0 };
/** Paler than this, a background is as good as none. */
export const VISIBLE_ALPHA = 0.05;

const HEX = /^#(?:[\da-f]{3}|[\da-f]{6}|[\da-f]{8})$/;
const NEXT = '(?:\\s*,\\s*|\\s+)';
/**
 * The channel part also lets `1.2.3` through, which is why the reader checks for NaN afterwards.
 */
const RGB = new RegExp(`^rgba?\\(\\s*([\\d.]+)${NEXT}([\\d.]+)${NEXT}([\\d.]+)\\s*(?:[,/]\\s*([\\d.]+%?)\\s*)?\\)$`);

/** Reads what browsers give as computed colours, and hex colours; names and other colour spaces give nothing. */
export function parseRgbaColor(text: string | null | undefined): RgbaColor | undefined {
  if (!text) return undefined;
  const color = text.trim().toLowerCase();
  if (color === '' || color === 'transparent') return TRANSPARENT;
  if (HEX.test(color)) return parseHex(color.slice(1));
  const [, red, green, blue, alpha] = RGB.exec(color) ?? [];
  if (red === undefined) return undefined;
  // 999 becomes 255. The pattern takes no minus sign, so no lower bound is needed.
  const [r, g, b] = [red, green, blue].map((channel) => Math.min(255, Number(channel)));
  if (r === undefined || g === undefined || b === undefined || Number.isNaN(r + g + b)) return undefined;
  return { r, g, b, a: alpha === undefined ? 1 : parseAlpha(alpha) };
}

function parseHex(digits: string): RgbaColor {
  // `abc` becomes `aabbcc`, so that each channel has two digits.
  const long = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits;
  const channel = (at: number) => Number.parseInt(long.slice(at, at + 2), 16);
  // Hex `80` is 128 and gives an alpha of 128 / 255.
  return { r: channel(0), g: channel(2), b: channel(4), a: long.length === 8 ? channel(6) / 255 : 1 };
}

function parseAlpha(text: string): number {
  const number = Number.parseFloat(text);
  if (Number.isNaN(number)) return 1;
  return Math.min(1, text.endsWith('%') ? number / 100 : number);
}

export function compositeOver(fg: RgbaColor, bg: RgbaColor): RgbaColor {
  const a = fg.a + bg.a * (1 - fg.a);
  // Two colours without any alpha would lead to a division by zero below.
  if (a <= 0) return TRANSPARENT;
  // Each colour weighs by what can be seen of it, and dividing by `a` takes the common alpha out
  // again.
  const mix = (over: number, under: number) => (over * fg.a + under * bg.a * (1 - fg.a)) / a;
  return { r: mix(fg.r, bg.r), g: mix(fg.g, bg.g), b: mix(fg.b, bg.b), a };
}

/** The contrast of WCAG 2, from 1 to 21; nothing where a colour can't be read or nothing lies behind the text. */
export function contrastRatio(fgCss: string, bgCss: string): number | undefined {
  const fg = parseRgbaColor(fgCss);
  const bg = parseRgbaColor(bgCss);
  if (!fg || !bg || bg.a < VISIBLE_ALPHA) return undefined;
  // A see-through background is laid on white first and the text then on the result, so both
  // luminances belong to opaque colours: black at 0.5 becomes the grey 127.5.
  const behind = compositeOver(bg, WHITE);
  const luminances = [relativeLuminance(compositeOver(fg, behind)), relativeLuminance(behind)];
  // Taking the larger first makes light on dark equal to dark on light. Black and white give 1.05
  // / 0.05 = 21.
  return Math.round((100 * (Math.max(...luminances) + 0.05)) / (Math.min(...luminances) + 0.05)) / 100;
}

export function relativeLuminance({ r, g, b }: RgbaColor): number {
  return 0.2126 * channelLum(r) + 0.7152 * channelLum(g) + 0.0722 * channelLum(b);
}

function channelLum(value: number): number {
  const share = value / 255;
  // Undoes the curve of sRGB: a straight line near black, a power above it.
  return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
}
