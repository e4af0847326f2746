import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCanvasDocument } from '@varnok/canvas-core/document/new-document';
import type { CanvasDocument, LayerNode } from '@varnok/canvas-core/document/types';
import { CanvasSessionEngine } from '@varnok/canvas-core/engine/session-engine';
import { serializeFrameToHtmlCss } from '@varnok/canvas-core/markup/layer-html';
import { CanvasStore } from '@varnok/canvas-core/storage/canvas-store';
import { median, medianRatio } from './measure';

interface CanvasFigures {
  /** How many times longer an edit of one layer takes among 10,000 layers than among 100. */
  edit: number;
  undo: number;
  redo: number;
  /** The same, with all layers side by side in one frame. */
  flatEdit: number;
  /** How many times longer each layer's markup takes in a frame of 20,000 layers than in one of 2,000. */
  markup: number;
  /** The longest time that the event loop stands still while 5 MB are saved, by writing them as JSON at once. */
  saveBlocks: number;
}

const SMALL = 100;
const LARGE = 10_000;
const ROUNDS = 2000;

export async function measureCanvasEngine(): Promise<CanvasFigures> {
  // The first run of each only warms up.
  const [, small, , large] = [SMALL, SMALL, LARGE, LARGE].map((layers) => measureSteps(documentOf(layers, 10)));
  const [, smallFlat, , largeFlat] = [SMALL, SMALL, LARGE, LARGE].map((layers) =>
    measureSteps(documentOf(layers, layers)),
  );
  const [, few, , many] = [2000, 2000, 20_000, 20_000].map((layers) => measureMarkup(layers) / layers);
  if (!small || !large || !smallFlat || !largeFlat || !few || !many) throw new Error('Not measured');
  return {
    edit: large.edit / small.edit,
    undo: large.undo / small.undo,
    redo: large.redo / small.redo,
    flatEdit: largeFlat.edit / smallFlat.edit,
    markup: many / few,
    saveBlocks: await measureSave(),
  };
}

/** Layers as agents write them, in containers of the given size. */
function documentOf(layers: number, each: number): CanvasDocument {
  const leaf = (index: number): LayerNode => ({
    id: `lyr_${index.toString(16).padStart(12, '0')}`,
    name: `Layer ${index}`,
    kind: 'text',
    tag: 'p',
    content: 'Some words to read',
    style: { width: '100%', fill: 'var(--cv-color-surface)', shadow: '0 1px 2px rgba(0, 0, 0, 0.2)' },
    typography: { fontFamily: '"Inter", sans-serif', fontSize: 14, color: '#111' },
  });
  const children = Array.from(
    { length: layers / each },
    (_, at): LayerNode => ({
      id: `box_${at}`,
      name: `Box ${at}`,
      kind: 'frame',
      layout: { display: 'flex', gap: '8px' },
      children: Array.from({ length: each }, (_leaf, index) => leaf(at * each + index)),
    }),
  );
  const frame = { id: 'frm_1', name: 'Frame', x: 0, y: 0, width: 1440, height: 900, revision: 0, children };
  const doc = createCanvasDocument('Bench');
  return { ...doc, pages: doc.pages.map((page) => ({ ...page, frames: [frame] })) };
}

function measureSteps(doc: CanvasDocument): { edit: number; undo: number; redo: number } {
  const engine = new CanvasSessionEngine(doc);
  const ids = doc.pages.flatMap((page) => page.frames.flatMap((frame) => frame.children.flatMap(leavesOf)));
  const measure = (step: (round: number) => void) => {
    const times = Array.from({ length: ROUNDS }, (_, round) => {
      const started = performance.now();
      step(round);
      return performance.now() - started;
    });
    // The median leaves out garbage collections and other programs.
    return median(times);
  };
  return {
    edit: measure((round) => {
      const layerId = ids[(round * 7919) % ids.length] ?? '';
      engine.editLayers([{ layerId, setStyle: { fill: `#${1000 + round}` } }], { actor: 'user' });
    }),
    undo: measure(() => engine.undo()),
    redo: measure(() => engine.redo()),
  };
}

function leavesOf(layer: LayerNode): string[] {
  return layer.kind === 'frame' ? layer.children.flatMap(leavesOf) : [layer.id];
}

function measureMarkup(layers: number): number {
  const doc = documentOf(layers, 10);
  const started = performance.now();
  for (const frame of doc.pages.flatMap((page) => page.frames)) serializeFrameToHtmlCss(doc, frame);
  return performance.now() - started;
}

async function measureSave(): Promise<number> {
  const home = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  try {
    const store = new CanvasStore(home);
    const [longest, atOnce]: [number[], number[]] = [[], []];
    for (let round = 0; round < 9; round += 1) {
      // A document from outside, which has to be copied first, is the slower case.
      const doc = documentOf(LARGE, 10);
      const watch = watchEventLoop();
      const file = await store.save(home, doc);
      longest.push(await watch());
      if ((await stat(file)).size < 5e6) throw new Error('Less than 5 MB');
      const started = performance.now();
      JSON.stringify(doc);
      atOnce.push(performance.now() - started);
    }
    return medianRatio(longest, atOnce);
  } finally {
    await rm(home, { recursive: true, force: true });
  }
}

/** Gives the longest time that the event loop did nothing else. */
function watchEventLoop(): () => Promise<number> {
  let longest = 0;
  let last = performance.now();
  let isWatching = true;
  const look = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (isWatching) setImmediate(look);
  };
  setImmediate(look);
  return () => {
    isWatching = false;
    return new Promise((resolve) => setImmediate(() => resolve(longest)));
  };
}
