import { cssString } from '../markup/safe-markup';
import { FONT_FORMAT_MIME, FONT_FORMATS, type FontFormat } from './font-tables';

export interface FontFaceDescription {
  readonly family: string;
  readonly weight: number | string;
  /** Normal when absent. */
  readonly style?: string;
  readonly format: FontFormat;
  readonly unicodeRange?: string;
}
export interface FontFaceRule extends FontFaceDescription {
  /** A data URL: pages that draw canvases load nothing. */
  readonly srcUrl: string;
}

const WEIGHT = /^(?:normal|bold|\d{1,4}(?:\.\d+)?(?:\s+\d{1,4}(?:\.\d+)?)?)$/;
const STYLE = /^(?:normal|italic|oblique(?:\s+-?\d+(?:\.\d+)?deg){0,2})$/;
const RANGE = /^U\+[\dA-F?]{1,6}(?:-[\dA-F]{1,6})?(?:\s*,\s*U\+[\dA-F?]{1,6}(?:-[\dA-F]{1,6})?)*$/i;

/** Rules for loaded faces. One with an odd descriptor is left out: its text comes from a font file or a service. */
export function buildFontFaceCss(faces: readonly FontFaceRule[]): string {
  return faces
    .filter(isPlain)
    .map((face) => rule(face, cssString(face.srcUrl)))
    .join('\n');
}

/** The rule of one file, or an empty text for an odd one. Its data isn't looked through, which would take long. */
export function fileFontFaceCss(face: FontFaceDescription, file: Buffer): string {
  return isPlain(face) ? rule(face, `"data:${FONT_FORMAT_MIME[face.format]};base64,${file.toString('base64')}"`) : '';
}

function isPlain({ weight, style = 'normal', format, unicodeRange }: FontFaceDescription): boolean {
  const isKnown = FONT_FORMATS.includes(format) && WEIGHT.test(String(weight)) && STYLE.test(style);
  return isKnown && (!unicodeRange || RANGE.test(unicodeRange));
}

function rule(face: FontFaceDescription, source: string): string {
  const { family, weight, style = 'normal', format, unicodeRange } = face;
  const lines = [
    '@font-face {',
    `  font-family: ${cssString(family)};`,
    `  font-style: ${style};`,
    `  font-weight: ${weight};`,
    '  font-display: block;',
    `  src: url(${source}) format("${format}");`,
  ];
  if (unicodeRange) lines.push(`  unicode-range: ${unicodeRange};`);
  return [...lines, '}'].join('\n');
}
