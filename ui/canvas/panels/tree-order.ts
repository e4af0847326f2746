import { type CanvasDocument, type CanvasFrame, getPageItems, type LayerNode } from '@varnok/canvas-core/interface';

/** A frame or layer, with its place among all of them. */
export interface TreeEntry {
  readonly id: string;
  readonly node: CanvasFrame | LayerNode;
  /** An artboard of the page; containers inside are layers. */
  readonly isFrame: boolean;
  readonly pageId: string;
  /** What holds it; nothing for what lies on the page. */
  readonly parent: TreeEntry | undefined;
  /** In its container's list, where later ones lie in front. */
  readonly index: number;
  readonly siblings: number;
  /** The artboard it is in, its own id included; null on the page itself. */
  readonly frameId: string | null;
  readonly depth: number;
  /** Also when something around it is. */
  readonly locked: boolean;
  readonly hidden: boolean;
}

const NO_LAYERS: readonly LayerNode[] = [];

export const childrenOf = ({ node }: Pick<TreeEntry, 'node'>): readonly LayerNode[] =>
  'children' in node ? node.children : NO_LAYERS;

/** Everything on the canvas by id, frontmost first, what is in a container below it. */
export function indexTree(doc: CanvasDocument): Map<string, TreeEntry> {
  const entries = new Map<string, TreeEntry>();
  const add = (pageId: string, node: CanvasFrame | LayerNode, index: number, siblings: number, parent?: TreeEntry) => {
    const isFrame = !('kind' in node);
    const entry: TreeEntry = {
      id: node.id,
      node,
      isFrame,
      pageId,
      parent,
      index,
      siblings,
      frameId: isFrame ? node.id : (parent?.frameId ?? null),
      depth: parent ? parent.depth + 1 : 0,
      locked: Boolean(parent?.locked || node.locked || isHeld(node)),
      hidden: Boolean(parent?.hidden || node.visible === false),
    };
    entries.set(node.id, entry);
    const children = childrenOf(entry);
    for (let at = children.length - 1; at >= 0; at -= 1) {
      const child = children[at];
      if (child) add(pageId, child, at, children.length, entry);
    }
  };
  for (const page of doc.pages) {
    const items = getPageItems(page);
    for (let at = items.length - 1; at >= 0; at -= 1) {
      const item = items[at];
      if (item) add(page.id, item.kind === 'frame' ? item.frame : item.layer, at, items.length);
    }
  }
  return entries;
}

/** An agent has the artboard; nobody else can give it back. */
export const isHeld = (node: CanvasFrame | LayerNode) => 'lockedByAgent' in node && node.lockedByAgent === true;

/** The entries whose containers are all open. */
export function shownEntries(entries: ReadonlyMap<string, TreeEntry>, folded: ReadonlySet<string>): TreeEntry[] {
  const shown: TreeEntry[] = [];
  let foldedDepth = Number.POSITIVE_INFINITY;
  for (const entry of entries.values()) {
    if (entry.depth > foldedDepth) continue;
    foldedDepth = folded.has(entry.id) ? entry.depth : Number.POSITIVE_INFINITY;
    shown.push(entry);
  }
  return shown;
}
