import {
  MARKS_INDEX_NAME,
  readCaptureCount,
  readMarkedName,
  VISUAL_REFERENCE_NAME,
} from '@varnok/desktop/shared/message-texts';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { decodeInlineTextFile } from '../records/text-attachments';
import { type ImageMarks, isValidImageMarks } from './marks-record';

/*
 * Marks on a sent picture come back inside its name; an index text explains
 * them to the agent. Earlier messages carry that index at the start of their text.
 */

const ANY_MARKS_PREFIX = /^varnok-marks-v\d+:/;
const LEGACY_VISUAL_HEADER = '[Varnok visual attachments v1]\n';
const LEGACY_VISUAL_FOOTER = '\n[/Varnok visual attachments]\n';

export interface SentPicture {
  mime: string;
  /** Base64. */
  data: string;
  name?: string;
  marks?: ImageMarks;
  /** It had marks, but they are damaged or of another version. */
  hasLostMarks?: true;
  /** Its number among the user's own pictures, when the message has an index. */
  number?: number;
}

function parseMarkedImageName(name: string): { name?: string; marks?: ImageMarks } {
  const marked = readMarkedName(name);
  if (!isValidImageMarks(marked?.marks)) return { name };
  return { name: optionalString(marked.name), marks: marked.marks };
}

function visualIndexText(files: readonly unknown[]): string | undefined {
  const index = files.find(
    (file) => isPlainObject(file) && file.name === MARKS_INDEX_NAME && decodeInlineTextFile(file),
  );
  return decodeInlineTextFile(index)?.text;
}

/** The user's own words of a message. */
export function stripLegacyVisualHeader(text: string): string {
  if (!text.startsWith(LEGACY_VISUAL_HEADER)) return text;
  const end = text.indexOf(LEGACY_VISUAL_FOOTER);
  return end < 0 ? text : text.slice(end + LEGACY_VISUAL_FOOTER.length);
}

export function hasVisualIndex(text: string, files: readonly unknown[]): boolean {
  return visualIndexText(files) !== undefined || stripLegacyVisualHeader(text) !== text;
}

/** How many pictures at the front belong to appshots and page comments. */
export function visualAppshotCount(text: string, files: readonly unknown[]): number {
  return readCaptureCount(visualIndexText(files) ?? (stripLegacyVisualHeader(text) === text ? '' : text));
}

/** Nothing for a picture that was made for the model. */
export function readMessageImage(
  image: { mime: string; data: string; name?: string },
  hasIndex: boolean,
): SentPicture | undefined {
  if (!hasIndex || image.name === undefined) return image;
  if (image.name === VISUAL_REFERENCE_NAME) return undefined;
  const read = parseMarkedImageName(image.name);
  if (!read.marks && ANY_MARKS_PREFIX.test(image.name)) return { ...image, name: undefined, hasLostMarks: true };
  return { ...image, ...read };
}
