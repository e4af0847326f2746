import { cssString } from '../markup/safe-markup';
import { FONT_FORMATS, type FontFormat } from './font-tables';

export interface FontFaceRule {
  readonly family: string;
  readonly weight: number | string;
  /** Normal when absent. */
  readonly style?: string;
  readonly format: FontFormat;
  /** A data URL: pages that draw canvases load nothing. */
  readonly srcUrl: string;
  readonly unicodeRange?: string;
}

const WEIGHT = /^(?:normal|bold|\d{1,4}(?:\.\d+)?(?:\s+\d{1,4}(?:\.\d+)?)?)$/;
const STYLE = /^(?:normal|italic|oblique(?:\s+-?\d+(?:\.\d+)?deg){0,2})$/;
const RANGE = /^U\+[\dA-F?]{1,6}(?:-[\dA-F]{1,6})?(?:\s*,\s*U\+[\dA-F?]{1,6}(?:-[\dA-F]{1,6})?)*$/i;

/** Rules for loaded faces. One with an odd descriptor is left out: its text comes from a font file or a service. */
export function buildFontFaceCss(faces: readonly FontFaceRule[]): string {
  return faces.filter(isPlain).map(rule).join('\n');
}

function isPlain({ weight, style = 'normal', format, unicodeRange }: FontFaceRule): boolean {
  const isKnown = FONT_FORMATS.includes(format) && WEIGHT.test(String(weight)) && STYLE.test(style);
  return isKnown && (!unicodeRange || RANGE.test(unicodeRange));
}

function rule({ family, weight, style = 'normal', format, srcUrl, unicodeRange }: FontFaceRule): string {
  const lines = [
    '@font-face {',
    `  font-family: ${cssString(family)};`,
    `  font-style: ${style};`,
    `  font-weight: ${weight};`,
    '  font-display: block;',
    `  src: url(${cssString(srcUrl)}) format("${format}");`,
  ];
  if (unicodeRange) lines.push(`  unicode-range: ${unicodeRange};`);
  return [...lines, '}'].join('\n');
}
