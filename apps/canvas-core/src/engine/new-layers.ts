import { collapsed, frozenCopy } from '../document/fields';
import { isIdInUse } from '../document/find-layer';
import { makeId } from '../document/ids';
import type { Actor, CanvasDocument, LayerNode } from '../document/types';
import { drawablePrimitives, readPrimitives } from '../markup/safe-markup';

/** Agents join words with a middle dot, which looks like decoration in a list of layers; people may use it. */
export function layerName(name: string, actor: Actor, fallback: string): string {
  if (actor === 'user' || !name.includes('·')) return name;
  return name.replace(/[\s·]+/g, ' ').trim() || fallback;
}

const COPY = /^(.*) copy(?: (\d+))?$/s;

/** "Card copy" for a copy of "Card", and "Card copy 2" for a copy of that. */
export function copyName(original: string): string {
  const [, name, number = 1] = COPY.exec(original) ?? [];
  return name === undefined ? `${original} copy` : `${name} copy ${Number(number) + 1}`;
}

/** The first letters of a text become its name: so many where the editor makes it, and where an agent does. */
const NAME_LENGTHS = [32, 48];

/**
 * A text's name after it was reworded: one that was taken from its words follows them, also where
 * it was copied with these. One that somebody gave it stays.
 */
export function followingName(name: string, before: string, after: string): string {
  const names = [name, COPY.exec(name)?.[1]].map((one) => one?.trim());
  const length = NAME_LENGTHS.find((each) => names.includes(collapsed(before).slice(0, each).trim()));
  return (length !== undefined && name.trim() && collapsed(after).slice(0, length).trim()) || name;
}

/** Whether a new record may have this id. An id that was free is taken from then on. */
export type TakeId = (id: string) => boolean;

export function freeIds(doc: CanvasDocument): TakeId {
  const taken = new Set<string>();
  return (id) => !taken.has(id) && !isIdInUse(doc, id) && !!taken.add(id);
}

/** A layer from outside as it enters a document: its ids stay where they are free, its paths are checked. */
export function insertedLayer(given: LayerNode, actor: Actor, takeId: TakeId): LayerNode {
  const prepare = (layer: LayerNode): LayerNode => {
    const id = typeof layer.id === 'string' && layer.id && takeId(layer.id) ? layer.id : makeId('lyr');
    const named = { ...layer, id, name: layerName(layer.name, actor, 'Layer') };
    if (named.kind === 'frame') return { ...named, children: named.children.map(prepare) };
    return named.kind === 'path' ? { ...named, primitives: readPrimitives(named.primitives) } : named;
  };
  return frozenCopy(prepare(given));
}

/** A copy of a layer tree with ids of its own; the copy is no alternative of the batch that drew the original. */
export function copiedLayer(original: LayerNode, actor: Actor): LayerNode {
  const prepare = ({ variant: _variant, ...layer }: LayerNode): LayerNode => {
    const named = { ...layer, id: makeId('lyr'), name: layerName(layer.name, actor, 'Layer') };
    if (named.kind === 'frame') return { ...named, children: named.children.map(prepare) };
    return named.kind === 'path' ? { ...named, primitives: drawablePrimitives(named.primitives) } : named;
  };
  return frozenCopy(prepare(original));
}
