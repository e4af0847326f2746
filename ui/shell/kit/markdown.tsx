import { memo, useRef } from 'react';
import ReactMarkdown, { type Components, defaultUrlTransform, type ExtraProps, type Options } from 'react-markdown';
import type { Plugin } from 'unified';
import { isFilePosition } from '../files/file-paths';
import { CodeBlock } from './code-block';
import { type MarkdownBlock, type MarkdownRoot, NO_BLOCKS, nextBlocks } from './markdown-blocks';
import './markdown.css';

export type MarkdownComponents = Components;

interface MarkdownProps {
  text: string;
  /** In place of the usual elements. Give the same object from one rendering to the next. */
  components?: MarkdownComponents;
  /** Leaves raw HTML out in place of showing it as it is written. */
  skipHtml?: boolean;
  /** Lines end where they do in the text, as models write addresses. Files are wrapped at some width instead. */
  keepLines?: boolean;
  /**
   * Plugins for the tree of one block; `start` is to be added to the offsets of
   * its positions. Give the same function as long as nothing changes.
   */
  plugins?: (start: number) => NonNullable<Options['rehypePlugins']>;
}

/**
 * Text in Markdown with the GitHub extensions; raw HTML is never rendered.
 * Of a text that grows only the last blocks render again.
 */
export const Markdown = memo(function Markdown({ text, ...options }: MarkdownProps) {
  const last = useRef(NO_BLOCKS);
  // Whatever beginning of this text was split before, the blocks come out the same.
  last.current = nextBlocks(last.current, text);
  return last.current.blocks.map((block, at) => <Block key={at} block={block} {...options} />);
});

const Block = memo(function Block(props: Omit<MarkdownProps, 'text'> & { block: MarkdownBlock }) {
  const { block, components, plugins, skipHtml, keepLines } = props;
  const lines = keepLines && !WRAPPED.test(block.text) ? [lineBreaks, lineEnds] : [lineBreaks];
  return (
    <ReactMarkdown
      remarkPlugins={[[alreadyParsed, block]]}
      rehypePlugins={[...lines, ...(skipHtml ? [] : [htmlBlocks]), directions, ...(plugins?.(block.start) ?? [])]}
      components={components ? { ...ownComponents, ...components } : ownComponents}
      skipHtml={skipHtml}
      urlTransform={keepFileLinks}
    >
      {block.text}
    </ReactMarkdown>
  );
});

type TreeParent = Pick<NonNullable<ExtraProps['node']>, 'children'>;
type TreeNode = TreeParent['children'][number];

/** The blocks come from the parser; parsing them once more would double the work. */
const alreadyParsed: Plugin<[MarkdownBlock], string, MarkdownRoot> = function ({ nodes }) {
  this.parser = () => ({ type: 'root', children: [...nodes] });
};

/** The one tag that does what it says: a table has no other sign for a new line. */
const lineBreaks = () => breakLines;
function breakLines(parent: TreeParent) {
  parent.children = parent.children.map((child) => {
    if (child.type === 'element') breakLines(child);
    return child.type === 'raw' && /^<br\s*\/?>$/i.test(child.value.trim()) ? lineBreak() : child;
  });
}

const lineBreak = (): TreeNode => ({ type: 'element', tagName: 'br', properties: {}, children: [] });

/** A long line that goes on with a small letter ended only because it was full. "a)" begins a point of its own. */
const WRAPPED = /^.{60,}\n[ \t>]*\p{Ll}[\p{Ll} ]/mu;

const lineEnds = () => breakAtLineEnds;
function breakAtLineEnds(parent: TreeParent) {
  parent.children = parent.children.flatMap((child): TreeNode[] => {
    if (child.type === 'element') breakAtLineEnds(child);
    // Without a position it only keeps elements apart.
    if (child.type !== 'text' || !child.position) return [child];
    const { start, end } = child.position;
    let offset = start.offset ?? 0;
    return child.value.split('\n').flatMap((value, at) => {
      const line: TreeNode = { type: 'text', value, position: { start: { ...start, offset }, end } };
      offset += value.length + 1;
      return [...(at > 0 ? [lineBreak()] : []), ...(value ? [line] : [])];
    });
  });
}

/** HTML that stands between other blocks is one too, and keeps its lines. */
const htmlBlocks = () => (tree: TreeParent) => {
  tree.children = tree.children.map((child) =>
    child.type === 'raw'
      ? { type: 'element', tagName: 'p', properties: { className: ['as-written'] }, children: [child] }
      : child,
  );
};

/** Each block reads from the side where its first words begin; code always from the left. */
const directions = () => (tree: TreeParent) => {
  for (const child of tree.children) {
    if (child.type === 'element' && child.tagName !== 'pre') child.properties = { ...child.properties, dir: 'auto' };
  }
};

/** Agents link to files of the project; by default such addresses are emptied. */
function keepFileLinks(url: string): string {
  return isFilePosition(url) || /^(?:file:|[a-z]:(?:[\\/]|%5C))/i.test(url) ? url : defaultUrlTransform(url);
}

const ownComponents: MarkdownComponents = {
  pre: CodeBlock,
  table: ({ node: _, ...props }: React.ComponentProps<'table'> & ExtraProps) => (
    <div className="markdown-table">
      <table {...props} />
    </div>
  ),
  td: ({ node, ...props }: React.ComponentProps<'td'> & ExtraProps) => (
    <td {...props} data-long={node && textLength(node) > LONG_CELL ? '' : undefined} />
  ),
};

/** Characters from which a cell needs room for several words a line, where the table is wider than its place. */
const LONG_CELL = 24;

function textLength(node: TreeNode): number {
  if (node.type === 'text') return node.value.length;
  return node.type === 'element' ? node.children.reduce((sum, child) => sum + textLength(child), 0) : 0;
}
