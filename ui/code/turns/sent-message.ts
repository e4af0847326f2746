/*
 * Turns raw session messages into what the user is shown as having sent. beginsTurn is the quick
 * test for the start of a turn, and readSentMessage does the full reading of such a message, be it
 * a user message or a goal statement. Files of a user message are split in two: generated text
 * files supply appshots and comments, while the others become pictures, file names and documents.
 */
import { APPSHOT_FILE_PREFIX, COMMENT_FILE_PREFIX } from '@varnok/desktop/shared/message-texts';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { parseAppshots } from '@varnok/shell/appshots/appshot-text';
import {
  hasVisualIndex,
  readMessageImage,
  type SentPicture,
  stripLegacyVisualHeader,
  visualAppshotCount,
} from '../images/sent-images';
import { segmentsToText } from '../message/composer-value';
import { messageBlocks, segmentMentions } from '../message/sent-blocks';
import { goalObjective } from '../records/messages';
import { type CodeMessage, normalizeMessage } from '../records/session-view';
import { decodeInlineTextFile, isGeneratedTextFile, readAttachedFiles } from '../records/text-attachments';
import type { SentMessage } from './turn';

const GOAL_DESCRIPTION = 'Goal: ';

/** Does this message begin a turn? Cheap: it is asked of every message at every change. */
export function beginsTurn(raw: Record<string, unknown>): boolean {
  // Text or files alone are enough; a user message with neither begins no turn.
  if (raw.type === 'user') return Boolean(raw.text) || (Array.isArray(raw.files) && raw.files.length > 0);
  return raw.type === 'synthetic' && isGoalStatement(raw);
}

function isGoalStatement({ metadata, description }: Record<string, unknown>): boolean {
  return (
    isPlainObject(metadata) &&
    metadata.source === 'goal' &&
    typeof description === 'string' &&
    description.startsWith(GOAL_DESCRIPTION)
  );
}

export function readSentMessage(raw: Record<string, unknown>): SentMessage {
  const message = normalizeMessage(raw);
  if (message?.type === 'user') return readUserMessage(message);
  // Whatever is not a user message is read as a goal. The slice cuts a fixed length without
  // looking at the prefix, so it relies on the check in isGoalStatement: "Goal: Ship it" gives
  // "Ship it". This serves when the text yields no objective.
  const stated = optionalString(raw.description)?.slice(GOAL_DESCRIPTION.length) ?? '';
  return { ...plainMessage(goalObjective(message?.text ?? '') ?? stated), goal: true };
}

/** For work that nobody asked for. */
export const NO_REQUEST: SentMessage = { text: '', parts: [], pictures: [], files: [], documents: [] };

/** A text without anything attached. */
function plainMessage(text: string): SentMessage {
  // The text is written back from the segments, so that both fields say the same.
  const parts = segmentMentions(text);
  return { ...NO_REQUEST, text: segmentsToText(parts), parts };
}

function readUserMessage({ text = '', files = [], goal, skills }: CodeMessage): SentMessage {
  const own = files.filter(isGeneratedTextFile).flatMap((file) => decodeInlineTextFile(file) ?? []);
  const others = files.filter(isPlainObject).filter((file) => !isGeneratedTextFile(file));
  // The space after the prefix keeps out names that merely begin with the same letters.
  const textsOf = (prefix: string) => own.filter(({ name }) => name.startsWith(`${prefix} `)).map((file) => file.text);

  const visible = parseAppshots(stripLegacyVisualHeader(text));
  // Shots from the text come before those from files. This order matters, because pictures are
  // matched to shots by position below.
  const shots = [...visible.shots, ...textsOf(APPSHOT_FILE_PREFIX).flatMap((content) => parseAppshots(content).shots)];
  const images = readImages(text, files, others);
  const notes = textsOf(COMMENT_FILE_PREFIX);

  const shown = goal ? (goalObjective(text) ?? '') : visible.text;
  // How far into the sent text the shown part begins, passed on together with the blocks. If 100
  // shown characters end a text of 120, it is 20. It stays 0 for goals and when the shown text is
  // not the tail of the sent one.
  const offset = !goal && text.endsWith(shown) ? text.length - shown.length : 0;
  const parts = segmentMentions(shown, messageBlocks(skills, files), offset);
  const attached = readAttachedFiles(files);
  const names = skills?.map(({ name, id }) => name ?? id);

  // Pictures are shared out by index: the first ones go to the shots, the rest are the user's own.
  // With 2 shots and 3 images, only the third lands in pictures; with fewer images than shots, the
  // last shots have none. Empty appshots, notes and attached become undefined, while pictures,
  // files and documents stay lists.
  return {
    text: segmentsToText(parts),
    parts,
    goal,
    appshots: shots.length > 0 ? shots.map((shot, at) => ({ ...shot, image: images[at] })) : undefined,
    notes: notes.length > 0 ? notes : undefined,
    pictures: images.slice(shots.length),
    files: others.filter((file) => !isImage(file)).flatMap(({ name }) => optionalString(name) ?? []),
    attached: attached.length > 0 ? attached : undefined,
    documents: others.filter(isSentDocument).flatMap(({ name }) => optionalString(name) ?? []),
    skill: names?.[0],
    skills: names,
  };
}

/** The pictures as sent; with an index the user's own ones are numbered, after those of appshots. */
function readImages(
  text: string,
  files: readonly unknown[],
  others: readonly Record<string, unknown>[],
): SentPicture[] {
  const images = others.filter(isImage).flatMap(({ mime, data, name }) => {
    return typeof mime === 'string' && typeof data === 'string' ? [{ mime, data, name: optionalString(name) }] : [];
  });
  const indexed = images.length > 0 && hasVisualIndex(text, files);
  const shown = images.flatMap((image) => readMessageImage(image, indexed) ?? []);
  if (!indexed) return shown;
  // The first images belong to appshots and get no number here. If there are 2 of them, the images
  // at index 2 and 3 are numbered 1 and 2.
  const first = visualAppshotCount(text, files);
  return shown.map((image, at) => (at < first ? image : { ...image, number: at - first + 1 }));
}

function isImage({ mime }: Record<string, unknown>): boolean {
  return typeof mime === 'string' && mime.startsWith('image/');
}

/**
 * Such a file is listed under files as well, since that list takes in whatever is not an image.
 */
function isSentDocument({ mime, source }: Record<string, unknown>): boolean {
  return (mime === 'text/plain' || mime === 'application/pdf') && isPlainObject(source) && source.type === 'inline';
}
