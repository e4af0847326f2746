import type { TreeNode } from './citations';

/** Which words of a growing text are new. */
interface Reveal {
  text: string;
  /** Offset from which words are new. */
  from: number;
}

/** Only what was added behind the known text is new; a text that was replaced shows at once. */
export function nextReveal(last: Reveal, text: string, streaming: boolean): Reveal {
  if (text === last.text) return last;
  return { text, from: streaming && text.startsWith(last.text) ? last.text.length : text.length };
}

/** Makes each word an element of its own, `start` being the offset of the tree in the whole text. */
export function splitWords(parent: TreeNode, start: number, isNew: (offset: number) => boolean) {
  if (parent.tagName === 'pre' || parent.tagName === 'code') return;
  parent.children = parent.children?.flatMap((node): TreeNode[] => {
    if (node.type !== 'text') {
      splitWords(node, start, isNew);
      return [node];
    }
    let offset = start + (node.position?.start.offset ?? 0);
    return (node.value ?? '').split(/(\s+)/).flatMap((run): TreeNode[] => {
      const at = offset;
      offset += run.length;
      if (run === '') return [];
      if (run.trim() === '') return [{ type: 'text', value: run }];
      const properties = { dataStreamWord: '', ...(isNew(at) && { dataNew: '' }) };
      return [{ type: 'element', tagName: 'span', properties, children: [{ type: 'text', value: run }] }];
    });
  });
}
