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
  if (/^ {0,3}\[[^\]\n]+\]:/m.test(text)) {
    return { text, blocks: [{ text, nodes: parser.parse(text).children, start: 0 }] };
  }
  const grown = text.startsWith(last.text) ? (growOpenCode(last, text) ?? last.blocks.slice(0, -2)) : [];
  const start = grown.reduce((length, block) => length + block.text.length, 0);
  if (start === text.length) return { text, blocks: grown };

  const blocks = [...grown];
  const nodes = parser.parse(text.slice(start)).children;
  let from = start;
  nodes.forEach((node, at) => {
    const next = nodes[at + 1]?.position?.start.offset;
    const end = next === undefined ? text.length : text.lastIndexOf('\n', start + next) + 1;
    const block = { text: text.slice(from, end), nodes: [node], start };
    const older = last.blocks[blocks.length];
    blocks.push(older?.text === block.text ? older : block);
    from = end;
  });
  return { text, blocks };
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
