import { createHash } from 'node:crypto';
import { CanvasError } from '../document/canvas-error';
import type { Fields } from '../document/fields';
import { findItemInDoc, isFrameLocation } from '../document/find-layer';
import type { CanvasDocument, CanvasFrame, LayerNode, VariantTag } from '../document/types';
import type { LayerPatch } from '../engine/plan-edits';
import { invalidInput, requiredText } from './checked-arguments';

/** What a batch drew for one alternative. */
export type VariantTarget = (CanvasFrame | LayerNode) & { readonly variant: VariantTag };

export interface VariantRow {
  readonly target_id: string;
  readonly name: string;
  readonly batch_id: string;
  readonly index: number;
  readonly direction: string;
  readonly target_revision: string;
}

/** Frozen records never change, so each is hashed once. */
const fingerprints = new WeakMap<object, string>();

/** Changes with anything inside the value. */
export function fingerprint(value: unknown): string {
  const record = typeof value === 'object' && value !== null && Object.isFrozen(value) ? value : undefined;
  const known = record && fingerprints.get(record);
  if (known) return known;
  const digest = createHash('sha256')
    .update(JSON.stringify(value) ?? '')
    .digest('hex')
    .slice(0, 24);
  if (record) fingerprints.set(record, digest);
  return digest;
}

/** Visits layers with all that they hold, each before its children. */
export function visitLayers(layers: readonly LayerNode[], visit: (layer: LayerNode) => void): void {
  for (const layer of layers) {
    visit(layer);
    if (layer.kind === 'frame') visitLayers(layer.children, visit);
  }
}

/** The alternatives of a document by id, in document order. */
export function variantTargets(doc: CanvasDocument): Map<string, VariantTarget> {
  const targets = new Map<string, VariantTarget>();
  const add = (node: CanvasFrame | LayerNode) => {
    if (isTarget(node) && !targets.has(node.id)) targets.set(node.id, node);
  };
  for (const page of doc.pages) {
    visitLayers(page.layers ?? [], add);
    for (const frame of page.frames) {
      add(frame);
      visitLayers(frame.children, add);
    }
  }
  return targets;
}

function isTarget(node: CanvasFrame | LayerNode): node is VariantTarget {
  return node.variant !== undefined;
}

export function variantIndex(doc: CanvasDocument): VariantRow[] {
  return [...variantTargets(doc).values()].map((target) => ({
    target_id: target.id,
    name: target.name,
    batch_id: target.variant.batchId,
    index: target.variant.index,
    direction: target.variant.direction,
    target_revision: fingerprint(target),
  }));
}

/** Refuses an edit that was confined to one alternative and would leave it, or was made for an older state of it. */
export function checkVariantEdit(doc: CanvasDocument, args: Fields, patches: readonly LayerPatch[]): void {
  if (args.target_id === undefined && args.target_revision === undefined) return;
  const id = requiredText(args, 'target_id');
  const item = findItemInDoc(doc, id);
  const target = item && (isFrameLocation(item) ? item.frame : item.layer);
  if (!target || !isTarget(target) || fingerprint(target) !== args.target_revision) {
    throw new CanvasError('REVISION_CONFLICT', 'Variant changed. Read the target before editing.', {
      target_id: id,
      reread: { tool: 'canvas_get_tree', canvas_id: doc.id, layer_ids: [id] },
    });
  }
  const inside = new Set([id]);
  visitLayers('children' in target ? target.children : [], (layer) => inside.add(layer.id));
  if (patches.some(({ layerId, reorder }) => !inside.has(layerId) || reorder !== undefined)) {
    throw invalidInput('A variant edit must stay inside its target. Use document revision for reordering.');
  }
}
