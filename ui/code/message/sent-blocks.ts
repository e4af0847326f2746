import { parseCanvasUri } from '@varnok/canvas-core/interface';
import type { Mention, SkillRef } from '@varnok/desktop/shared/session-records';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { readMentionRange } from '../records/messages';
import { type AttachedDocument, isGeneratedTextFile, readAttachedFiles } from '../records/text-attachments';
import {
  APP_MENTION_PATTERN,
  CANVAS_MENTION_PATTERN,
  COMPUTER_TOKEN_PATTERN,
  GROUPED_LAYERS,
  isSoundBlock,
} from './composer-tokens';
import { type ComposerSegment, type ComposerValue, segmentsToValue, type TokenBlock } from './composer-value';

/** What a sent message declares: a block, and where its text names it. */
export interface MentionedBlock {
  block: TokenBlock;
  mention?: Mention;
}

interface Candidate {
  start: number;
  end: number;
  block: TokenBlock;
}

/**
 * Finds the blocks of a sent text again: those declared by mentions, whose
 * offsets count from `offset`, and the links that speak for themselves.
 */
export function segmentMentions(text: string, mentions: readonly MentionedBlock[] = [], offset = 0): ComposerSegment[] {
  const candidates = [
    ...mentions.flatMap((mentioned) => declared(text, mentioned, offset)),
    ...found(text, COMPUTER_TOKEN_PATTERN, () => ({ kind: 'computer' })),
    ...found(text, APP_MENTION_PATTERN, (name, id) => ({ kind: 'app', app: { id, name } })),
    ...found(text, CANVAS_MENTION_PATTERN, canvasBlock),
  ].sort((a, b) => a.start - b.start);

  const segments: ComposerSegment[] = [];
  let cursor = 0;
  for (const { start, end, block } of candidates) {
    if (start < cursor) continue;
    if (start > cursor) segments.push({ kind: 'text', text: text.slice(cursor, start) });
    segments.push({ kind: 'block', block });
    cursor = end;
  }
  if (cursor < text.length) segments.push({ kind: 'text', text: text.slice(cursor) });
  return segments;
}

function declared(text: string, { block, mention }: MentionedBlock, offset: number): Candidate[] {
  if (!mention) return [];
  const start = mention.start - offset;
  const end = mention.end - offset;
  if (start < 0 || end <= start || end > text.length || text.slice(start, end) !== mention.text) return [];
  return [{ start, end, block }];
}

function found(
  text: string,
  pattern: RegExp,
  read: (first: string, second: string) => TokenBlock | undefined,
): Candidate[] {
  return Array.from(text.matchAll(pattern)).flatMap(({ 0: token, 1: first = '', 2: second = '', index }) => {
    const block = read(first, second);
    return block ? [{ start: index, end: index + token.length, block }] : [];
  });
}

function canvasBlock(label: string, uri: string): TokenBlock | undefined {
  const canvas = parseCanvasUri(uri);
  if (!canvas) return undefined;
  const grouped = canvas.layerIds.length >= GROUPED_LAYERS;
  return { kind: 'canvas', canvas: { ...canvas, label, ...(grouped && { grouped }) } };
}

/** The id of an attached picture that comes back from a sent message. */
export function imageMentionId(mention: Mention): string {
  return `image-at-${mention.start}`;
}

/** The blocks that a sent message declares through its skills and files. */
export function messageBlocks(
  skills: readonly SkillRef[] | undefined,
  files: readonly unknown[] | undefined,
): MentionedBlock[] {
  return [
    ...(skills ?? []).map(({ id, name, path, mention }) => ({
      block: { kind: 'skill' as const, skill: { id, name: name || id, ...(path && { path }) } },
      mention,
    })),
    ...(files ?? []).flatMap(fileBlock),
    ...documentBlocks(readAttachedFiles(files)),
  ];
}

/** Documents without a mention stand beside the text. */
export function documentBlocks(documents: readonly AttachedDocument[]): MentionedBlock[] {
  return documents.flatMap(({ mention, path, name, size, selected }): MentionedBlock[] =>
    mention ? [{ block: { kind: 'attachment-file', file: { path, name, size, selected } }, mention }] : [],
  );
}

export function imageBlocks(mention: Mention | undefined): MentionedBlock[] {
  if (!mention) return [];
  return [{ block: { kind: 'attachment-image', id: imageMentionId(mention), name: mention.text }, mention }];
}

function fileBlock(file: unknown): MentionedBlock[] {
  if (!isPlainObject(file) || typeof file.name !== 'string') return [];
  const mention = readMentionRange(file.mention);
  const uri = typeof file.uri === 'string' ? file.uri : '';
  const isImage = (typeof file.mime === 'string' && file.mime.startsWith('image/')) || uri.startsWith('data:image/');
  if (isImage) return imageBlocks(mention);
  if (isGeneratedTextFile(file)) return [];
  const source = isPlainObject(file.source) && typeof file.source.uri === 'string' ? file.source.uri : uri;
  return [{ block: { kind: 'file', file: { uri: source, name: file.name } }, mention }];
}

/** A sent text as a draft again. The text of a goal is its bare objective. */
export function valueFromMentions(
  text: string,
  mentions: readonly MentionedBlock[] = [],
  goal = false,
  offset = 0,
): ComposerValue {
  const segments = segmentMentions(text, mentions, offset);
  const start: ComposerSegment[] = goal
    ? [
        { kind: 'block', block: { kind: 'goal' } },
        { kind: 'text', text: ' ' },
      ]
    : [];
  // A link that only looks like one of ours stays text; as a block it would spoil the stored draft.
  return segmentsToValue([...start, ...segments], (block) => !isSoundBlock(block));
}
