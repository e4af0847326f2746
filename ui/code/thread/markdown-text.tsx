import { Markdown, type MarkdownComponents } from '@varnok/shell/kit/markdown';
import { memo, useMemo } from 'react';
import { stepBaseName } from '../steps/step-texts';
import { MarkdownLink } from './markdown-link';

interface MarkdownTextProps {
  text: string;
  /** Folder from which relative links count. */
  directory: string | undefined;
}

/** What an agent writes. */
export const MarkdownText = memo(function MarkdownText({ text, directory }: MarkdownTextProps) {
  const components = useMemo(() => linksIn(directory), [directory]);
  return <Markdown text={text} components={components} plugins={tooltipTitles} keepLines />;
});

function linksIn(directory: string | undefined): MarkdownComponents {
  return {
    a: ({ node: _, ...props }) => <MarkdownLink directory={directory} {...props} />,
    // Pictures of other sites are never loaded, and those of the project open beside the thread.
    img: ({ src, alt }) => (
      <MarkdownLink directory={directory} href={typeof src === 'string' ? src : undefined}>
        {alt || stepBaseName(String(src ?? 'Image'))}
      </MarkdownLink>
    ),
  };
}

interface TreeNode {
  properties?: Record<string, unknown>;
  children?: TreeNode[];
}

/** Titles show as the product's tooltips, never as the platform's. */
function moveTitles(node: TreeNode) {
  const title = node.properties?.title;
  if (node.properties && title !== undefined) {
    delete node.properties.title;
    if (typeof title === 'string' && title.trim() !== '') node.properties.dataTooltip = title;
  }
  for (const child of node.children ?? []) moveTitles(child);
}

const titlePlugin = () => (tree: TreeNode) => moveTitles(tree);
const titlePlugins = [titlePlugin];
const tooltipTitles = () => titlePlugins;
