/** All that stands in an editable element. Behind an empty last line the browser has one line end more than it shows. */
export function textIn(within: Node): string {
  let text = '';
  const visit = (node: Node) => {
    if (node instanceof Text) text += node.data;
    else if (node instanceof HTMLBRElement) text += '\n';
    else for (const child of node.childNodes) visit(child);
  };
  visit(within);
  return text.replaceAll('\r\n', '\n');
}

/** What was typed. Unlike `innerText` it doesn't take capitals from the style. */
export const plainText = (element: Element) => withoutLastEnds(textIn(element));

export const withoutLastEnds = (text: string) => text.replace(/\n+$/, '');

/** From one character of a text to another. */
export type Selected = readonly [from: number, to: number];

/** What is selected of it; nothing when that is elsewhere. */
export function selectedIn(element: Element): Selected | undefined {
  const selection = selectionOf(element);
  if (!selection?.rangeCount) return undefined;
  const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0);
  if (!element.contains(startContainer) || !element.contains(endContainer)) return undefined;
  const lengthTo = (node: Node, offset: number) => {
    const range = document.createRange();
    range.setStart(element, 0);
    range.setEnd(node, offset);
    return textIn(range.cloneContents()).length;
  };
  return [lengthTo(startContainer, startOffset), lengthTo(endContainer, endOffset)];
}

/** The selection of a shadow root is its own in browsers that offer one. */
export function selectionOf(element: Element): Selection | null {
  const root = element.getRootNode() as { getSelection?: () => Selection | null };
  return root.getSelection?.() ?? document.getSelection();
}
