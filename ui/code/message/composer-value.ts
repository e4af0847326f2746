import { isPlainObject } from '@varnok/desktop/shared/values';
import { type AppMention, blockLabel, blockToken, type CanvasMention, isSoundBlock } from './composer-tokens';

/** A file on disk that a draft carries by its path. */
export interface DraftDocument {
  path: string;
  name: string;
  /** Bytes. */
  size: number;
  /** The text in it that the user means, as it was when they attached it. */
  selected?: string;
}

/** The same file may be attached several times, each for another text in it. */
export function documentKey({ path, name, selected = '' }: DraftDocument): string {
  return [path.toLowerCase(), name, selected].join('\n');
}

/** What a token stands for, without its place in a text. */
export type TokenBlock =
  | { kind: 'goal' }
  | { kind: 'computer' }
  | { kind: 'app'; app: AppMention }
  | { kind: 'canvas'; canvas: CanvasMention }
  | { kind: 'skill'; skill: { id: string; name: string; path?: string } }
  | { kind: 'file'; file: { uri: string; name: string } }
  | { kind: 'attachment-image'; id: string; name: string }
  | { kind: 'attachment-file'; file: DraftDocument };

/** Offsets count UTF-16 units; the text between them is the block's token. */
export type ComposerBlock = TokenBlock & { start: number; end: number };

/** All that was written: plain text in which some ranges are blocks, in order and apart. */
export interface ComposerValue {
  readonly text: string;
  readonly blocks: readonly ComposerBlock[];
}

export type ComposerSegment = { kind: 'text'; text: string } | { kind: 'block'; block: TokenBlock };

/** Compared by identity: a draft that still is this value had nothing typed since it was cleared. */
export const EMPTY_COMPOSER_VALUE: ComposerValue = { text: '', blocks: [] };

export function validateComposerValue(value: unknown): value is ComposerValue {
  if (!isPlainObject(value) || typeof value.text !== 'string' || !Array.isArray(value.blocks)) return false;
  return soundBlocks(value.text, value.blocks).length === value.blocks.length;
}

/** Compares what was written, not the records. */
export function sameValue(a: ComposerValue, b: ComposerValue): boolean {
  return a === b || (a.text === b.text && JSON.stringify(a.blocks) === JSON.stringify(b.blocks));
}

/** A stored draft of any age. Blocks that no longer hold stay as the text they stood on: words are never dropped. */
export function readStoredValue(stored: unknown): ComposerValue {
  const text = isPlainObject(stored) ? stored.text : stored;
  if (typeof text !== 'string' || text === '') return EMPTY_COMPOSER_VALUE;
  const blocks = isPlainObject(stored) && Array.isArray(stored.blocks) ? stored.blocks : [];
  return { text, blocks: soundBlocks(text, blocks) };
}

function soundBlocks(text: string, blocks: readonly unknown[]): ComposerBlock[] {
  let cursor = 0;
  return blocks.filter((block): block is ComposerBlock => {
    if (!isPlaced(block) || block.start < cursor || block.end <= block.start) return false;
    if (!isSoundBlock(block) || text.slice(block.start, block.end) !== blockToken(block)) return false;
    if (block.kind === 'goal' && block.start !== 0) return false;
    cursor = block.end;
    return true;
  });
}

function isPlaced(block: unknown): block is { start: number; end: number } {
  return isPlainObject(block) && Number.isInteger(block.start) && Number.isInteger(block.end);
}

export function startsWithGoal({ blocks }: ComposerValue): boolean {
  return blocks[0]?.kind === 'goal' && blocks[0].start === 0;
}

export function hasTextOutsideBlocks({ text, blocks }: ComposerValue): boolean {
  let cursor = 0;
  for (const { start, end } of blocks) {
    if (text.slice(cursor, start).trim() !== '') return true;
    cursor = end;
  }
  return text.slice(cursor).trim() !== '';
}

/** Blocks across an edge lose their place; their text stays. */
export function sliceComposerValue({ text, blocks }: ComposerValue, from: number, to = text.length): ComposerValue {
  return {
    text: text.slice(from, to),
    blocks: blocks
      .filter(({ start, end }) => start >= from && end <= to)
      .map((block) => ({ ...block, start: block.start - from, end: block.end - from })),
  };
}

export function trimComposerValue(value: ComposerValue): ComposerValue {
  return trimStart(sliceComposerValue(value, 0, value.text.trimEnd().length));
}

function trimStart(value: ComposerValue): ComposerValue {
  return sliceComposerValue(value, value.text.length - value.text.trimStart().length);
}

/** One draft behind another, on a line of its own. A goal can only come first: a second one stays as text. */
export function joinValues(first: ComposerValue, second: ComposerValue, between = '\n'): ComposerValue {
  if (second.text === '') return first;
  if (first.text === '') return second;
  const from = first.text.length + between.length;
  const moved = second.blocks
    .filter(({ kind }) => kind !== 'goal')
    .map((block) => ({ ...block, start: block.start + from, end: block.end + from }));
  return { text: first.text + between + second.text, blocks: [...first.blocks, ...moved] };
}

/** What is left of a draft that begins with `sent` once that has gone out; nothing when those words were changed. */
export function withoutSent(draft: ComposerValue, sent: ComposerValue): ComposerValue | undefined {
  const { length } = sent.text;
  if (length === 0) return draft;
  if (!sameValue(sliceComposerValue(draft, 0, length), sent)) return undefined;
  const added = sliceComposerValue(draft, length);
  // A longer last word is a changed one.
  return /\S$/.test(sent.text) && /^\S/.test(added.text) ? undefined : trimStart(added);
}

/** Cuts every block of a kind out, with the blank behind it. */
export function withoutBlocks(value: ComposerValue, kind: TokenBlock['kind']): ComposerValue {
  if (!value.blocks.some((block) => block.kind === kind)) return value;
  const segments = valueToSegments(value);
  return segmentsToValue(
    segments.flatMap((segment, at): ComposerSegment[] => {
      if (segment.kind === 'block') return segment.block.kind === kind ? [] : [segment];
      const before = segments[at - 1];
      const cut = before?.kind === 'block' && before.block.kind === kind;
      return [cut ? { kind: 'text', text: segment.text.replace(/^ /, '') } : segment];
    }),
  );
}

const QUOTES = new Map([
  ['"', '"'],
  ["'", "'"],
  ['“', '”'],
  ['‘', '’'],
]);

/** Trims, and takes off one pair of quotation marks around the whole. */
export function trimQuotedValue(value: ComposerValue): ComposerValue {
  const trimmed = trimComposerValue(value);
  const { text } = trimmed;
  const partner = QUOTES.get(text.charAt(0));
  if (text.length < 2 || partner === undefined || !text.endsWith(partner)) return trimmed;
  const inner = sliceComposerValue(trimmed, 1, text.length - 1);
  // Two quotations begin and end like one, and so may the name of a file. An apostrophe ends none.
  const [, ...behind] = inner.text.split(partner);
  const isPair = behind.every((rest) => /^\p{L}/u.test(rest)) && inner.blocks.length === trimmed.blocks.length;
  return isPair ? trimComposerValue(inner) : trimmed;
}

export function valueToSegments({ text, blocks }: ComposerValue): ComposerSegment[] {
  const segments: ComposerSegment[] = [];
  let cursor = 0;
  for (const { start, end, ...block } of blocks) {
    if (start > cursor) segments.push({ kind: 'text', text: text.slice(cursor, start) });
    segments.push({ kind: 'block', block });
    cursor = end;
  }
  if (cursor < text.length) segments.push({ kind: 'text', text: text.slice(cursor) });
  return segments;
}

/** Writes each block as its token, and those for which `isText` answers true as plain text without a block. */
export function segmentsToValue(
  segments: readonly ComposerSegment[],
  isText: (block: TokenBlock) => boolean = () => false,
): ComposerValue {
  let text = '';
  const blocks: ComposerBlock[] = [];
  for (const segment of segments) {
    const start = text.length;
    text += segment.kind === 'text' ? segment.text : blockToken(segment.block);
    if (segment.kind === 'block' && !isText(segment.block)) {
      blocks.push({ ...segment.block, start, end: text.length });
    }
  }
  return { text, blocks };
}

/** One line for titles, pills and pending messages: links shortened to "@" and their name. */
export function segmentsToText(segments: readonly ComposerSegment[]): string {
  return segments.map((segment) => (segment.kind === 'text' ? segment.text : displayText(segment.block))).join('');
}

function displayText(block: TokenBlock): string {
  return block.kind === 'computer' || block.kind === 'app' || block.kind === 'canvas'
    ? `@${blockLabel(block)}`
    : blockToken(block);
}

/** The value as it reads: each block by its label. */
export function valueToLabelText(value: ComposerValue): string {
  return valueToSegments(value)
    .map((segment) => (segment.kind === 'text' ? segment.text : blockLabel(segment.block)))
    .join('');
}
