import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { unified } from 'unified';

const parser = unified().use(remarkParse).use(remarkGfm).freeze();

export type MarkdownRoot = ReturnType<typeof parser.parse>;
type MarkdownNode = MarkdownRoot['children'][number];

/** A piece of a text that renders alone; unchanged ones stay the same objects while the text grows. */
export interface MarkdownBlock {
  text: string;
  nodes: readonly MarkdownNode[];
  /** Where offset 0 of the nodes' positions lies in the whole text. */
  start: number;
}

export interface MarkdownBlocks {
  text: string;
  blocks: readonly MarkdownBlock[];
}

export const NO_BLOCKS: MarkdownBlocks = { text: '', blocks: [] };

/**
 * Splits a text where it may be rendered piece by piece. Parsing is slow, about
 * 2 ms a kilobyte, so of a text that grew only the end is parsed again.
 */
export function nextBlocks(last: MarkdownBlocks, text: string): MarkdownBlocks {
  if (text === last.text) return last;
  // Definitions of links and footnotes count for the whole text.
  if (hasDefinition(text) && !splitPieces(text).some(({ isPlain }) => isPlain)) {
    return { text, blocks: [{ text, nodes: parser.parse(text).children, start: 0 }] };
  }
  const grown = text.startsWith(last.text) ? (growOpenCode(last, text) ?? last.blocks.slice(0, -2)) : [];
  const start = grown.reduce((length, block) => length + block.text.length, 0);
  if (start === text.length) return { text, blocks: grown };

  const blocks = [...grown];
  let from = start;
  const add = (to: number, node: MarkdownNode, base: number) => {
    const block = { text: text.slice(from, to), nodes: [node], start: base };
    const older = last.blocks[blocks.length];
    blocks.push(older?.text === block.text ? older : block);
    from = to;
  };
  let end = start;
  for (const piece of splitPieces(text.slice(start))) {
    const base = end;
    end += piece.text.length;
    if (piece.isPlain) {
      add(end, plainParagraph(piece.text), base);
      continue;
    }
    const nodes = parser.parse(piece.text).children;
    nodes.forEach((node, at) => {
      const next = nodes[at + 1]?.position?.start.offset;
      add(next === undefined ? end : text.lastIndexOf('\n', base + next) + 1, node, base);
    });
  }
  return { text, blocks };
}

const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/m;
const FENCE = /^[ \t]*(?:(?:[>*+-]|\d{1,9}[.)])[ \t]+)*(`{3,}|~{3,})(.*)/;

/** Code is full of lines that only look like one: "[key: string]: number". */
function hasDefinition(text: string): boolean {
  if (!DEFINITION.test(text)) return false;
  let open = '';
  for (const line of text.split('\n')) {
    const [, fence = '', rest = ''] = FENCE.exec(line) ?? [];
    if (open !== '') {
      if (fence.startsWith(open) && rest.trim() === '') open = '';
    } else if (fence !== '' && !(fence.startsWith('`') && rest.includes('`'))) open = fence;
    else if (DEFINITION.test(line)) return true;
  }
  return false;
}

/** Characters without an empty line between them, and in one line, that still parse in no time. */
const LONGEST_STRETCH = 20_000;
const LONGEST_LINE = 5000;
/** Signs of lists stand apart, those of a ruled line need not. Only one way to match: lines of spaced dashes nearly do. */
const DEEP_NESTING = /^(?:[ \t]*(?:>|[*+-][ \t])){30}/m;

function isHard(text: string): boolean {
  return DEEP_NESTING.test(text) || text.split('\n').some(({ length }) => length >= LONGEST_LINE);
}

/** What would keep the parser busy for seconds shows as it is written. */
function splitPieces(text: string): { text: string; isPlain: boolean }[] {
  if (text.length < LONGEST_STRETCH && !isHard(text)) return [{ text, isPlain: false }];
  const pieces: { text: string; isPlain: boolean }[] = [];
  let inCode = false;
  for (const stretch of text.split(/(?<=\n[ \t]*\n)/)) {
    const fences = stretch.match(/^ {0,3}(?:```|~~~)/gm)?.length ?? 0;
    const isPlain = !inCode && fences === 0 && (stretch.length > LONGEST_STRETCH || isHard(stretch));
    if (fences % 2 === 1) inCode = !inCode;
    const last = pieces.at(-1);
    if (last && !last.isPlain && !isPlain) last.text += stretch;
    else pieces.push({ text: stretch, isPlain });
  }
  return pieces;
}

function plainParagraph(text: string): MarkdownNode {
  const value = text.length > LONGEST_STRETCH ? `${text.slice(0, LONGEST_STRETCH)}…` : text.trimEnd();
  const data = { hProperties: { className: ['markdown-plain'] } };
  return { type: 'paragraph', data, children: [{ type: 'text', value }] };
}

/**
 * Code in an open fence is the one thing that grows long without a new block.
 * As long as the fence stays open its text is only made longer.
 */
function growOpenCode(last: MarkdownBlocks, text: string): MarkdownBlock[] | undefined {
  const block = last.blocks.at(-1);
  const [code] = block?.nodes ?? [];
  if (!block || code?.type !== 'code') return undefined;
  const [, opening, fence] = /^((`{3,}|~{3,})[^\n]*\n)/.exec(block.text) ?? [];
  if (opening === undefined || fence === undefined) return undefined;
  const own = text.slice(last.text.length - block.text.length);
  const value = own.slice(opening.length);
  const closing = new RegExp(`^ {0,3}${fence.charAt(0)}{${fence.length},}[ \\t\\r]*$`, 'm');
  if (closing.test(value)) return undefined;
  const node = { ...code, value: value.replace(/\n$/, '') };
  return [...last.blocks.slice(0, -1), { text: own, nodes: [node], start: block.start }];
}
