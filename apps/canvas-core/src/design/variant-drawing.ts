import { findFrameInDoc } from '../document/find-layer';
import { makeId } from '../document/ids';
import type { CanvasDocument, LayerNode, VariantTag } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { WriteMeta, WriteResult } from '../engine/write-guards';
import type { CanvasRuntime, SourceStyles, SourceStylesById } from '../render/render-records';
import { invalidInput } from './checked-arguments';
import { type CompiledDesign, compileDesign, type VariantDesign } from './sketches';
import type { Position, VariantDestination } from './variant-runner';

/** What all alternatives of a batch have in common. */
export interface VariantPlace {
  readonly destination: VariantDestination;
  readonly pageId: string;
  /** The frame that holds them all, as it was planned. */
  readonly board?: { readonly id: string; readonly width: number; readonly height: number };
  /** Of each alternative. */
  readonly width: number;
  readonly height: number;
  /** Facts that each alternative has to show. */
  readonly sharedText: readonly string[];
}

export interface VariantSpec {
  readonly targetId: string;
  readonly design: VariantDesign;
  readonly variant: VariantTag;
  readonly position: Position;
}

export interface DrawnVariant {
  readonly layer: LayerNode;
  readonly sourceStyles: SourceStylesById;
  readonly warnings: readonly string[];
}

/** An alternative's design as it will lie on the canvas; nothing is written yet. */
export async function drawVariant(
  runtime: Pick<CanvasRuntime, 'compileSections'>,
  projectDir: string,
  doc: CanvasDocument,
  { destination, width, height, sharedText }: VariantPlace,
  { targetId, design, variant, position }: VariantSpec,
): Promise<DrawnVariant> {
  const compiled = await compileDesign(runtime, projectDir, doc, design, width, height);
  checkFacts(compiled.layer, sharedText);
  const { layer, sourceStyles } = withOwnIds(compiled, destination === 'frames' ? makeId('lyr') : targetId);
  const { warnings } = compiled;
  if (destination === 'frames') return { layer, sourceStyles, warnings };
  const style = { ...layer.style, ...position, position: destination === 'board' ? 'absolute' : 'relative' };
  return { layer: { ...layer, variant, style }, sourceStyles, warnings };
}

function normalized(text: string): string {
  return text.normalize('NFC').toLowerCase().replace(/\s+/g, '');
}

function checkFacts(layer: LayerNode, facts: readonly string[]): void {
  const shown = normalized(visibleTexts(layer).join(' '));
  const missing = facts.filter((fact) => !shown.includes(normalized(fact)));
  if (missing.length > 0) throw invalidInput(`Missing shared text: ${missing.join(', ')}`);
}

function visibleTexts(layer: LayerNode): string[] {
  if (layer.visible === false) return [];
  if (layer.kind === 'frame') return layer.children.flatMap(visibleTexts);
  return layer.kind === 'text' ? [layer.content] : [];
}

/** Agents copy their own markup, ids included, from one alternative to the next. */
function withOwnIds({ layer, sectionId, sourceStyles }: CompiledDesign, rootId: string) {
  const moved: Record<string, SourceStyles> = {};
  const rename = (node: LayerNode, id: string): LayerNode => {
    const styles = sourceStyles[node.id];
    if (styles) moved[id] = styles;
    const own = { ...node, id, sectionId };
    return own.kind === 'frame' ? { ...own, children: own.children.map((child) => rename(child, makeId('lyr'))) } : own;
  };
  return { layer: rename(layer, rootId), sourceStyles: moved };
}

/** The write of one alternative. A second one for the same target answers as the first did. */
export function writeVariant(
  engine: CanvasSessionEngine,
  { destination, pageId, board, width, height }: VariantPlace,
  { targetId, design, variant, position }: VariantSpec,
  layer: LayerNode,
  writer: Pick<WriteMeta, 'agentId' | 'turnId'>,
): { before: CanvasDocument; result: WriteResult } {
  const before = engine.snapshot();
  const found = board && findFrameInDoc(before, board.id)?.frame;
  const isSameBoard = found && !found.locked && found.width === board.width && found.height === board.height;
  if (!before.pages.some(({ id }) => id === pageId) || (board && !isSameBoard)) {
    throw invalidInput('Destination changed. Inspect the canvas before retrying.');
  }
  const meta: WriteMeta = {
    ...writer,
    actor: 'agent',
    requestId: `${variant.batchId}:${targetId}`,
    baseRevision: before.revision,
    creationIntent: { id: targetId, design, variant, width, height, pos: position },
  };
  const { name, direction } = design;
  const result =
    destination === 'frames'
      ? engine.createFrame(
          { id: targetId, pageId, name, direction, ...position, width, height, variant, children: [layer] },
          meta,
        )
      : engine.createLayer({ pageId, frameId: board?.id ?? null, layer }, meta);
  return { before, result };
}
