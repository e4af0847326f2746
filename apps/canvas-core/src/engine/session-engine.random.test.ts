import { expect, test } from 'vitest';
import { CanvasError } from '../document/canvas-error';
import { isRecord } from '../document/fields';
import { findFrameInDoc, findItemInDoc, isFrameLocation, itemsIn } from '../document/find-layer';
import { pageOrder } from '../document/page-items';
import type { CanvasDocument, CanvasFrame, LayerNode } from '../document/types';
import { validateCanvasDocument } from '../storage/document-file';
import { box, documentWith, frame, icon, path, shape, text } from '../testing/documents';
import { createRandom, type Random } from '../testing/random';
import { applyOpForward, inverseOf } from './apply-ops';
import type { Change } from './history';
import type { LayerPatch } from './plan-edits';
import { CanvasSessionEngine } from './session-engine';
import type { WriteMeta, WriteResult } from './write-guards';

const first = documentWith(
  [
    frame('frm_a', [
      text('a1', { sectionId: 's1' }),
      box('a2', [text('a3'), icon('a4')]),
      shape('a5', { sectionId: 's2' }),
    ]),
    frame('frm_b', [box('b1', [box('b2', [text('b3')])], { style: { position: 'absolute', x: 10, y: 20 } })]),
  ],
  [box('p1', [text('p2')]), text('p3', { style: { x: 5, y: 6 } }), icon('p4')],
);

const seeds = Array.from({ length: 40 }, (_, index) => index * 7919 + 1);

test.each(seeds)('two agents and a user keep a canvas whole and every step reversible (seed %i)', (seed) => {
  const random = createRandom(seed);
  const engine = new CanvasSessionEngine(first);
  const answered: { request: () => WriteResult; answer: WriteResult }[] = [];
  const versions = [first];
  for (let step = 0; step < 60; step += 1) {
    const before = engine.snapshot();
    const share = random.next();
    if (share < 0.1) engine.undo();
    else if (share < 0.18) redo(engine);
    else if (share < 0.24) undoTurn(engine, random.pick(turns), random.chance(0.5) ? random.pick(agents) : undefined);
    else if (share < 0.3 && answered.length > 0) {
      const { request, answer } = random.pick(answered);
      expect(request()).toEqual({ ...answer, replayed: true });
      expect(engine.snapshot()).toBe(before);
    } else {
      const meta = randomMeta(random, engine, `r${step}`);
      const command = randomCommand(random, engine);
      try {
        const answer = command(meta);
        for (const [id, words] of newsFor(meta, versions, engine.changes().slice(0, before.revision))) {
          expect(textsOf(engine.snapshot()).get(id), 'an agent overwrites no words that it can’t know').toBe(words);
        }
        if (meta.requestId) answered.push({ request: () => command(meta), answer });
      } catch (error) {
        expect(error).toBeInstanceOf(CanvasError);
        expect(engine.snapshot(), 'a refused write changes nothing').toBe(before);
      }
    }
    expect(engine.revision).toBeGreaterThanOrEqual(before.revision);
    versions[engine.revision] = engine.snapshot();
    checkDocument(engine.snapshot());
    checkHistory(engine);
  }
  const last = contentOf(engine.snapshot());
  const steps = engine.history().length;
  while (engine.undo());
  expect(contentOf(engine.snapshot())).toEqual(contentOf(first));
  for (let step = 0; step < steps; step += 1) engine.redo();
  expect(contentOf(engine.snapshot())).toEqual(last);
});

/** What comes again meets what it left: it writes over nothing newer. */
function redo(engine: CanvasSessionEngine): void {
  const before = engine.snapshot();
  if (!engine.redo()) return;
  const ops = engine.history().at(-1)?.ops ?? [];
  const back = ops.toReversed().map(inverseOf).reduce(applyOpForward, engine.snapshot());
  expect(contentOf(back)).toEqual(contentOf(before));
}

function textsOf(doc: CanvasDocument): Map<string, string> {
  const items = doc.pages.flatMap((page) => [...page.frames, ...(page.layers ?? [])]);
  const texts = items.flatMap((item) => [...itemsIn(item)]).filter((item) => 'content' in item);
  return new Map(texts.map(({ id, content }) => [id, content]));
}

/** Words that stand there now, and neither did when an agent last looked, nor did it write them since. */
function newsFor(
  { actor, agentId, baseRevision, frameRevisionScope: scope }: WriteMeta,
  versions: readonly CanvasDocument[],
  changes: readonly Change[],
): Map<string, string> {
  const now = versions[changes.length];
  if (actor !== 'agent' || baseRevision === undefined || !now) return new Map();
  const revisionOf = (doc: CanvasDocument) => (scope ? findFrameInDoc(doc, scope)?.frame.revision : doc.revision);
  const seen = versions.find((doc) => doc && revisionOf(doc) === baseRevision);
  if (!seen) return new Map();
  const known = textsOf(seen);
  const own = changes.filter((change) => change.agentId === agentId && change.revision > seen.revision);
  const written = new Set(
    own.flatMap(({ ops }) =>
      ops.flatMap((op) => {
        if (op.kind === 'layer_prop' && op.field === 'content') return [`${op.layerId} ${op.after}`];
        const added = op.kind === 'layer_add' ? op.layer : op.kind === 'frame_add' ? op.frame : undefined;
        return [...(added ? itemsIn(added) : [])].flatMap((item) =>
          'content' in item ? [`${item.id} ${item.content}`] : [],
        );
      }),
    ),
  );
  return new Map([...textsOf(now)].filter(([id, words]) => known.get(id) !== words && !written.has(`${id} ${words}`)));
}

/** Only what the turn itself added may go with it. */
function undoTurn(engine: CanvasSessionEngine, turnId: string, agentId?: string): void {
  const before = idsOf(engine.snapshot());
  const own = engine.history().filter((entry) => entry.turnId === turnId && (!agentId || entry.agentId === agentId));
  const added = own.flatMap(({ ops }) =>
    ops.flatMap((op) => (op.kind === 'layer_add' ? idsIn(op.layer) : op.kind === 'frame_add' ? idsIn(op.frame) : [])),
  );
  engine.undoAgentTurn(turnId, agentId);
  const after = new Set([...idsOf(engine.snapshot()), ...added]);
  expect(before.filter((id) => !after.has(id))).toEqual([]);
}

function idsIn(node: CanvasFrame | LayerNode): string[] {
  return [node.id, ...('children' in node ? node.children.flatMap(idsIn) : [])];
}

function idsOf(doc: CanvasDocument): string[] {
  return doc.pages.flatMap((page) => [...page.frames, ...(page.layers ?? [])].flatMap(idsIn));
}

/** Everything written, taken back op by op, gives the first document; done again, the present one. */
function checkHistory(engine: CanvasSessionEngine): void {
  const ops = engine.history().flatMap((entry) => entry.ops);
  const undone = ops.reduceRight((doc, op) => applyOpForward(doc, inverseOf(op)), engine.snapshot());
  expect(contentOf(undone)).toEqual(contentOf(first));
  const redone = ops.reduce((doc, op) => applyOpForward(doc, op), undone);
  expect(contentOf(redone)).toEqual(contentOf(engine.snapshot()));
}

function checkDocument(doc: CanvasDocument): void {
  validateCanvasDocument(doc);
  const visit = (node: CanvasFrame | LayerNode) => {
    const found = findItemInDoc(doc, node.id);
    expect(found && (isFrameLocation(found) ? found.frame : found.layer), 'what is stored is found').toBe(node);
    if ('children' in node) node.children.forEach(visit);
  };
  for (const page of doc.pages) {
    if (page.order) expect(page.order).toEqual(pageOrder(page));
    page.frames.forEach(visit);
    page.layers?.forEach(visit);
  }
  const ids = idsOf(doc);
  expect(new Set(ids).size, 'every id stands for one record').toBe(ids.length);
}

/** The document without what only rises, with its page order spelled out and without empty maps. */
function contentOf(doc: CanvasDocument): unknown {
  const plain = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(plain);
    if (!isRecord(value)) return value;
    const members = Object.entries(value).filter(([name]) => name !== 'revision' && name !== 'updatedAt');
    const kept = members.map(([name, member]) => [name, plain(member)] as const);
    return Object.fromEntries(kept.filter(([, member]) => !isRecord(member) || Object.keys(member).length > 0));
  };
  const pages = doc.pages.map((page) => ({
    ...page,
    layers: page.layers ?? [],
    order: pageOrder(page),
  }));
  return plain({ ...doc, pages });
}

const agents = ['agent-1', 'agent-2'];
const turns = ['turn-1', 'turn-2', 'turn-3'];

function randomMeta(random: Random, engine: CanvasSessionEngine, requestId: string): WriteMeta {
  const isAgent = random.chance(0.65);
  const frames = engine.snapshot().pages.flatMap((page) => page.frames);
  const scope = random.chance(0.15) ? random.pick([...frames, frame('gone')]) : undefined;
  const current = scope?.revision ?? engine.revision;
  return {
    actor: isAgent ? 'agent' : 'user',
    ...(isAgent && { agentId: random.pick(agents), turnId: random.pick(turns) }),
    ...(random.chance(0.5) && { requestId }),
    ...(random.chance(0.6) && { baseRevision: Math.max(0, current - (random.chance(0.5) ? 0 : random.below(4))) }),
    ...(scope && { frameRevisionScope: scope.id }),
  };
}

function randomCommand(random: Random, engine: CanvasSessionEngine): (meta: WriteMeta) => WriteResult {
  const doc = engine.snapshot();
  const [page] = doc.pages;
  const frames = (page?.frames ?? []).map((item) => item.id);
  const layers = idsOf(doc).filter((known) => !frames.includes(known));
  const known = [...frames, ...layers, 'gone'];
  const id = () => random.pick(known);
  const layerId = () => random.pick([...layers, 'gone']);
  const frameId = () => (random.chance(0.7) ? random.pick([...frames, 'gone']) : null);
  const several = (pick: () => string) => Array.from({ length: 1 + random.below(3) }, pick);
  const found = (wanted: string) => findItemInDoc(doc, wanted);
  const parentOf = () => (random.chance(0.3) ? layerId() : null);

  switch (random.below(12)) {
    case 0: {
      const tokens = random.chance(0.3) ? { colors: { ink: `#${random.below(999)}` } } : undefined;
      const input = {
        id: id(),
        name: 'New',
        x: 1,
        y: 2,
        width: 300,
        height: 200,
        children: [randomLayer(random, known)],
      };
      return (meta) => engine.createFrame({ ...input, tokens }, meta);
    }
    case 1:
    case 2: {
      const index = random.chance(0.5) ? random.below(9) : undefined;
      const input = { frameId: frameId(), parentId: parentOf(), index, layer: randomLayer(random, known) };
      return (meta) => engine.createLayer(input, meta);
    }
    case 3: {
      const ids = several(id);
      return (meta) => engine.deleteLayers(ids, meta);
    }
    case 4: {
      const input = { ids: several(id) };
      return (meta) => engine.duplicateLayers(input, meta);
    }
    case 5: {
      const drop = { patch: { reorder: { index: random.below(4), frameId: frameId() } }, ensureRelativeId: layerId() };
      const ids = several(layerId);
      const input = { ids, drops: Object.fromEntries(ids.map((one) => [one, drop])) };
      return (meta) => engine.duplicateLayers(input, meta);
    }
    case 6: {
      const item = found(layerId());
      const siblings = item && !isFrameLocation(item) ? item.list.map((layer) => layer.id) : [];
      const input = { ids: [...siblings.slice(random.below(3)), ...(random.chance(0.1) ? [layerId()] : [])] };
      return (meta) => engine.groupLayers(input, meta);
    }
    case 7: {
      const input = { layerId: random.pick([...layers.filter((other) => isContainer(found(other))), 'gone']) };
      return (meta) => engine.ungroupLayer(input, meta);
    }
    case 8: {
      const replaced = random.chance(0.2);
      const sections = [{ id: random.pick(['s1', 's2', 's3']), layers: [randomLayer(random, known)] }];
      const frameChanges = random.chance(0.2) ? { width: 100 + random.below(9), background: 'red' } : undefined;
      const input = { frameId: frameId(), sections, replaceAll: replaced, frameChanges };
      return (meta) => engine.writeSections(input, meta);
    }
    case 9: {
      const input = { layerId: layerId(), primitives: [] };
      return (meta) => engine.convertIconToPath(input, meta);
    }
    default: {
      const patches = several(id).map((target) => randomPatch(random, target, frameId(), parentOf()));
      return (meta) => engine.editLayers(patches, meta);
    }
  }
}

function isContainer(item: ReturnType<typeof findItemInDoc>): boolean {
  return !!item && !isFrameLocation(item) && item.layer.kind === 'frame';
}

function randomPatch(random: Random, layerId: string, frameId: string | null, parentId: string | null): LayerPatch {
  const reorder = { index: random.below(6), ...(random.chance(0.6) && { frameId, parentId }) };
  return {
    layerId,
    ...random.pick<Partial<LayerPatch>>([
      { setStyle: { fill: `#${random.below(999)}`, opacity: random.chance(0.5) ? null : 0.5 } },
      { move: { x: random.below(99) }, setStyle: { position: 'absolute' } },
      { resize: { width: 10 + random.below(90) } },
      { rename: 'One · two', visible: random.chance(0.5), locked: random.chance(0.2) },
      { setText: `words ${random.below(9)}`, setTypography: { fontSize: 10 + random.below(9) } },
      { reorder },
      { reorder },
    ]),
  };
}

/** Layers come with ids that are free, taken, or missing. */
function randomLayer(random: Random, known: readonly string[]): LayerNode {
  const id = random.chance(0.3) ? random.pick(known) : random.chance(0.5) ? '' : `new_${random.below(1e9)}`;
  const make = random.pick([text, shape, icon, path, box]);
  return make === box ? box(id, [text(id), text(random.pick(known))]) : make(id);
}
