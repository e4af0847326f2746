import { CanvasError } from '../document/canvas-error';
import { findTargetContainerList } from '../document/find-layer';
import type { PartialTokens } from '../document/new-document';
import type { Actor, CanvasFrame, LayerNode } from '../document/types';
import { planTokens } from './create-and-delete';
import type { Draft, Plan } from './draft';
import { freeIds, insertedLayer } from './new-layers';
import { planEdits } from './plan-edits';

/** A section of agents' HTML as layers. */
export interface CompiledSection {
  readonly id: string;
  readonly name?: string;
  readonly layers: readonly LayerNode[];
  readonly warnings?: readonly string[];
}

export type FrameChanges = Partial<Pick<CanvasFrame, 'name' | 'width' | 'height' | 'background' | 'direction'>>;

export interface WriteSectionsInput {
  readonly pageId?: string;
  /** Absent or null for the page's loose layers. */
  readonly frameId?: string | null;
  readonly sections: readonly CompiledSection[];
  /** Replaces every top-level layer of the target instead of those of the written sections. */
  readonly replaceAll?: boolean;
  readonly frameChanges?: FrameChanges;
  readonly tokens?: PartialTokens;
  /** Stands for the sections when requests are compared: compiling them again gives other layer ids. */
  readonly idempotencyKeyInput?: Readonly<Record<string, unknown>>;
}

/** Replaces the top-level layers of the written sections; the new ones follow everything that stays. */
export function planSections(
  draft: Draft,
  input: WriteSectionsInput,
  actor: Actor,
): Plan<{ layerIds: readonly string[] }> {
  const { pageId, frameId = null, sections, replaceAll = false, frameChanges, tokens } = input;
  const find = () => {
    const target = findTargetContainerList(draft.doc, pageId, frameId, null);
    if (target) return target;
    throw new CanvasError(
      'NOT_FOUND',
      `${frameId === null ? `Page "${pageId ?? 'default'}"` : `Frame "${frameId}"`} not found.`,
    );
  };
  const { frame } = find();
  const changedIds = frameChanges ? changeFrame(draft, frame, frameChanges, actor) : [];
  if (tokens) changedIds.push(...planTokens(draft, tokens).changedIds);

  const written = new Set(sections.map((section) => section.id));
  for (const layer of find().list.toReversed()) {
    if (!replaceAll && !(layer.sectionId && written.has(layer.sectionId))) continue;
    const target = find();
    draft.removeLayer({ ...target, index: target.list.indexOf(layer), layer });
  }

  const takeId = freeIds(draft.doc);
  const layerIds: string[] = [];
  for (const section of sections) {
    for (const given of section.layers) {
      const layer = insertedLayer({ ...given, sectionId: given.sectionId || section.id }, actor, takeId);
      const target = find();
      draft.addLayer(target, layer, target.list.length);
      layerIds.push(layer.id);
    }
  }
  draft.touch({ frame });
  return {
    changedIds: [...changedIds, ...layerIds],
    warnings: sections.flatMap((section) => section.warnings ?? []),
    data: { layerIds },
  };
}

function changeFrame(draft: Draft, frame: CanvasFrame | null, changes: FrameChanges, actor: Actor): string[] {
  if (!frame) throw new CanvasError('INVALID_INPUT', 'Frame changes require a frame.');
  const { name, width, height, background, direction } = changes;
  const planned = draft.ops.length;
  planEdits(
    draft,
    [
      {
        layerId: frame.id,
        rename: name,
        resize: { width, height },
        direction,
        ...(background !== undefined && { setStyle: { fill: background } }),
      },
    ],
    actor,
  );
  return draft.ops.length > planned ? [frame.id] : [];
}
