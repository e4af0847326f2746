import { isSourceNumber } from '@varnok/shell/viewers/source-number';

/** A node of the rendered tree, as far as it matters here. */
export interface TreeNode {
  type: string;
  tagName?: string;
  value?: string;
  properties?: Record<string, unknown>;
  children?: TreeNode[];
  position?: { start: { offset?: number } };
}

/** Position of the source that a link means; -1 for any other link. */
export function citedSource(href: unknown, sources: readonly string[]): number {
  if (typeof href !== 'string') return -1;
  const number = /^#source-([1-9]\d*)$/.exec(href)?.[1];
  if (number === undefined) return sources.indexOf(href);
  return Number(number) <= sources.length ? Number(number) - 1 : -1;
}

const wordsOf = (node: TreeNode): string => node.value ?? (node.children ?? []).map(wordsOf).join('');

/** Whether a link to a source says nothing but its number, in place of which the mark stands. */
export const isBareCitation = (link: TreeNode) => {
  const words = wordsOf(link).trim();
  return words === '' || isSourceNumber(words);
};

/** Numbers stand close to the words before them, and to the full stop behind. */
export function closeUpCitations(parent: TreeNode, sources: readonly string[]) {
  const before = parent.children;
  if (!before) return;
  const isCitation = (node: TreeNode | undefined) =>
    node?.tagName === 'a' && citedSource(node.properties?.href, sources) >= 0;
  parent.children = before.filter((node, at) => {
    if (node.type !== 'text') {
      closeUpCitations(node, sources);
      return true;
    }
    const follows = isCitation(before[at - 1]);
    const next = before[at + 1];
    const leads = next !== undefined && isCitation(next) && isBareCitation(next);
    let text = node.value ?? '';
    if (follows && leads && text.trim() === '') return false;
    if (leads) text = text.replace(/[ \t]+$/, '');
    if (follows) text = text.replace(/^[ \t]+(?=[.,;:!?…)}\]])/, '');
    node.value = text;
    return text !== '';
  });
}
