import { CanvasError } from '../document/canvas-error';
import { findTargetContainerList } from '../document/find-layer';
import type { PartialTokens } from '../document/new-document';
import { pageOrder } from '../document/page-items';
import { isPageRoot } from '../document/revise';
import type { Actor, CanvasFrame, LayerNode } from '../document/types';
import { planTokens } from './create-and-delete';
import type { Draft, Plan } from './draft';
import type { UndoEntry } from './history';
import { freeIds, insertedLayer } from './new-layers';
import { planEdits } from './plan-edits';
import { replacedTexts } from './replaced-texts';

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

/** Replaces the top-level layers of the written sections; what has no place yet follows everything that stays. */
export function planSections(
  draft: Draft,
  input: WriteSectionsInput,
  actor: Actor,
  history: readonly UndoEntry[] = [],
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
  const { list, page } = find();
  const replaced = list.filter(({ sectionId }) => replaceAll || (!!sectionId && written.has(sectionId)));
  // What is written again keeps its place: in front of what followed it.
  const isLoose = isPageRoot(find());
  const order = isLoose ? pageOrder(page) : list.map(({ id }) => id);
  const gone = new Set(replaced.map(({ id }) => id));
  const places = new Map(replaced.toReversed().map(({ id, sectionId }) => [sectionId, order.indexOf(id)]));
  const placeOf = ({ id }: CompiledSection) => (replaceAll ? undefined : places.get(id)) ?? order.length;
  const followerOf = (section: CompiledSection) => order.slice(placeOf(section)).find((next) => !gone.has(next));
  for (const layer of replaced.toReversed()) {
    const target = find();
    draft.removeLayer({ ...target, index: target.list.indexOf(layer), layer });
  }

  const takeId = freeIds(draft.doc);
  const layerIds: string[] = [];
  for (const section of sections.toSorted((a, b) => placeOf(a) - placeOf(b))) {
    const follower = followerOf(section);
    for (const given of section.layers) {
      const layer = insertedLayer({ ...given, sectionId: given.sectionId || section.id }, actor, takeId);
      const target = find();
      const at = target.list.findIndex(({ id }) => id === follower);
      const orderIndex = isLoose && follower !== undefined ? pageOrder(target.page).indexOf(follower) : undefined;
      draft.addLayer(target, layer, at < 0 ? target.list.length : at, orderIndex);
      layerIds.push(layer.id);
    }
  }
  draft.touch({ frame });
  return {
    changedIds: [...changedIds, ...layerIds],
    warnings: [
      ...sections.flatMap((section) => section.warnings ?? []),
      ...(actor === 'agent'
        ? replacedTexts(
            replaced,
            sections.flatMap(({ layers }) => layers),
            history,
          )
        : []),
    ],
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
