/*
 * Measures what the automatic review after a write costs, in time and in text for an agent to
 * read. Writes are reviewed on a canvas of 20 screens and set against a plain audit of one screen,
 * while the audit rules are also run alone on made-up elements. The parts that need a browser
 * share one runtime and run in sequence, so that they don't disturb each other's times.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { auditRenderedMetrics } from '@varnok/canvas-core/audit/audit-rules';
import { CanvasReviews } from '@varnok/canvas-core/audit/write-reviews';
import { AgentVariants, type CommitWrite } from '@varnok/canvas-core/design/variant-batches';
import type { CanvasDocument, CanvasFrame, LayerNode } from '@varnok/canvas-core/document/types';
import { CanvasSessionEngine } from '@varnok/canvas-core/engine/session-engine';
import { CanvasMcpServer } from '@varnok/canvas-core/mcp/canvas-server';
import type { RenderedElement } from '@varnok/canvas-core/render/in-page/rendered-metrics';
import type { CanvasRuntime } from '@varnok/canvas-core/render/render-records';
import { compile, documentOf, readScreens, type Screen } from './canvas-render';
import { withCanvasRuntime } from './canvas-runtime';
import { median, medianRatio } from './measure';

/**
 * All figures but `answer` are ratios. `token` is set against the review of a text edit, and not
 * against the audit as `second` is.
 */
interface ReviewFigures {
  /** How many times longer the review of a write takes than one audit of its screen. */
  second: number;
  /** The same for a new colour that one of 20 screens uses, by the review of one screen. */
  token: number;
  /** How many times longer the audit takes for each of 6,000 texts than for each of 600. */
  texts: number;
  /** Four alternatives by the sum of their compiling, writing and review. */
  alternatives: number;
  /** Characters that an agent reads after it changed the padding of a header above a list. */
  answer: number;
}

/**
 * One more write goes ahead of these rounds as a warm-up.
 */
const ROUNDS = 12;
const projectDir = import.meta.dirname;

export async function measureCanvasReviews(): Promise<ReviewFigures> {
  const screens = await readScreens();
  // Each `await` finishes before the next measurement begins. `texts` stays near 1 when the time
  // of the audit grows in step with the number of texts.
  return await withCanvasRuntime(async (runtime) => ({
    ...(await measureWrites(runtime, screens)),
    alternatives: await measureAlternatives(runtime, screens),
    answer: await measureAnswer(runtime),
    texts: measureTexts(6000) / measureTexts(600),
  }));
}

/** A header, and 19 rows below it that move with the list they are in: a hundred layers in all. */
async function measureAnswer(runtime: CanvasRuntime): Promise<number> {
  const codeHome = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const server = new CanvasMcpServer({ codeHome, runtime });
  // Calls a tool and merges the parsed answer with the number of characters in its text. An answer
  // that doesn't begin with text is treated as an empty object, with a length of 2.
  const ask = async (name: string, args: object) => {
    const { content } = await server.callTool(projectDir, { name, args, agentId: 'bench' });
    const [first] = content;
    const text = first?.type === 'text' ? first.text : '{}';
    return { length: text.length, ...JSON.parse(text) };
  };
  // A row makes five layers, so 19 rows make 95. With the list, the header, its two texts and the
  // main element around them, that is 100.
  const row = (at: number) =>
    `<li style="display: flex; gap: 8px"><b>${at}</b><span>Order ${at}</span><i>${at} pieces</i><u>Open</u></li>`;
  const rows = Array.from({ length: 19 }, (_, at) => row(at + 1)).join('');
  const html = `<header style="padding: 16px"><h1>Orders</h1><p>Today</p></header><ul style="margin: 0">${rows}</ul>`;
  try {
    const { canvas_id, frame_id } = await ask('canvas_create_frame', { name: 'Orders', width: 390, height: 844 });
    const sections = [{ id: 'orders', html: `<main>${html}</main>` }];
    await ask('canvas_write_sections', { canvas_id, frame_id, sections });
    const { frame } = await ask('canvas_get_tree', { canvas_id, frame_id });
    // The tree is read back because the edit needs the header's id. The frame's first child is the
    // main element, and the header is the first child of that.
    const [header] = frame.children[0].children;
    // Going from 16 to 24 pixels on both sides makes the header 16 pixels taller, which pushes the
    // whole list down.
    const patches = [{ layer_id: header.id, set_layout: { padding: '24px' } }];
    return (await ask('canvas_edit_layers', { canvas_id, patches })).length;
  } finally {
    // The server has to close before the folder it works in is removed.
    await server.close();
    await rm(codeHome, { recursive: true, force: true });
  }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

/**
 * Edits one text, audits its screen alone and then changes one colour, in each round on the same
 * engine. The document thus carries the changes of earlier rounds, and each round sets new values
 * so that there is something to review.
 */
async function measureWrites(runtime: CanvasRuntime, screens: readonly Screen[]) {
  const engine = new CanvasSessionEngine(await twentyScreens(runtime, screens));
  const reviews = new CanvasReviews(engine, projectDir, runtime.auditFrame);
  const [first] = engine.snapshot().pages[0]?.frames ?? [];
  if (!first) throw new Error('No screens');
  // Takes the document before the change, applies the change outside the timing, and times just
  // the review of the two states. A review that ends in another state than checked throws, since
  // its time would not stand for a full review.
  const write = async (change: () => { readonly changedIds: readonly string[] }) => {
    const before = engine.snapshot();
    const { changedIds } = change();
    return await timed(async () => {
      const { status } = await reviews.start(before, engine.snapshot(), changedIds);
      if (status !== 'checked') throw new Error(`The review is ${status}`);
    });
  };
  const rename = (round: number) => engine.editLayers([{ layerId: 'mark', setText: `${round}` }], { actor: 'agent' });
  // Round 1 gives #000011 and round 12 gives #000022, so the value is new each time and stays a
  // valid six-digit colour.
  const recolor = (round: number) => engine.setTokens({ colors: { mark: `#0000${10 + round}` } }, { actor: 'agent' });
  await write(() => rename(0));
  const rounds = { review: [] as number[], audit: [] as number[], token: [] as number[] };
  for (let round = 1; round <= ROUNDS; round += 1) {
    rounds.review.push(await write(() => rename(round)));
    const doc = engine.snapshot();
    const [frame] = doc.pages[0]?.frames ?? [];
    // Keeps just the first screen, the one with the marked text, so the audit covers the screen
    // that the edit touched.
    const alone = { ...doc, pages: doc.pages.map((page) => ({ ...page, frames: frame ? [frame] : [] })) };
    rounds.audit.push(await timed(() => runtime.auditFrame({ projectDir, doc: alone, frame })));
    rounds.token.push(await write(() => recolor(round)));
  }
  return {
    second: medianRatio(rounds.review, rounds.audit),
    token: medianRatio(rounds.token, rounds.review),
  };
}

/** The first one has a text in a colour of the canvas. */
async function twentyScreens(runtime: CanvasRuntime, screens: readonly Screen[]): Promise<CanvasDocument> {
  const drawn: CanvasFrame[] = [];
  for (const screen of screens) drawn.push((await compile(runtime, screen)).frame);
  const frames = Array.from({ length: 20 }, (_, at): CanvasFrame => {
    // Goes through the compiled screens again and again until there are 20: with six of them,
    // frame 7 repeats the second. With none, the index is NaN and the check below throws.
    const frame = drawn[at % drawn.length];
    if (!frame) throw new Error('No screens');
    // Copies of one screen would share layer ids, so each copy gets ids of its own before it goes
    // into the common document.
    return { ...frame, id: `frm_${at}`, x: at * 1500, children: frame.children.map((layer) => renamed(layer, at)) };
  });
  const [first, ...others] = frames;
  if (!first) throw new Error('No screens');
  // Its id is fixed, since the edits address it by that, and its colour refers to the token that
  // `recolor` changes.
  const mark: LayerNode = {
    id: 'mark',
    name: 'Mark',
    kind: 'text',
    content: '0',
    typography: { color: 'var(--cv-color-mark)' },
  };
  const doc = documentOf({ ...first, children: [...first.children, mark] });
  // The marked screen has to stay first, because `measureWrites` audits the first frame.
  return { ...doc, pages: doc.pages.map((page) => ({ ...page, frames: [...page.frames, ...others] })) };
}

/**
 * Adds the frame's number to the id of the layer and everything inside it: `a` in frame 7 becomes
 * `a_7`.
 */
function renamed(layer: LayerNode, at: number): LayerNode {
  const id = `${layer.id}_${at}`;
  return layer.kind === 'frame'
    ? { ...layer, id, children: layer.children.map((child) => renamed(child, at)) }
    : { ...layer, id };
}

/**
 * Divides the time of the whole batch by the summed times of its compiles and reviews. Calls that
 * overlap each add their full time, so four compiles of 100 ms side by side add 400 to the sum,
 * and the ratio can fall below 1.
 */
async function measureAlternatives(runtime: CanvasRuntime, screens: readonly Screen[]): Promise<number> {
  const items = screens.slice(0, 4).map(({ name, html }) => ({ name, direction: name, html: `<div>${html}</div>` }));
  const ratios: number[] = [];
  for (let round = 0; round < 5; round += 1) {
    // A new engine for each round starts with an empty page, so earlier alternatives don't add to
    // the work. `documentOf` is used here for its tokens, and its page is replaced.
    const engine = new CanvasSessionEngine({ ...documentOf(noFrame), pages: [{ id: 'pg_1', name: '', frames: [] }] });
    const reviews = new CanvasReviews(engine, projectDir, runtime.auditFrame);
    let parts = 0;
    const counted = async <T>(work: () => Promise<T>): Promise<T> => {
      const started = performance.now();
      const result = await work();
      parts += performance.now() - started;
      return result;
    };
    // The batch calls this for its writes, which is how the time of the reviews gets into the sum.
    const commit: CommitWrite = async (before, { changedIds }, source) => {
      await counted(() => reviews.start(before, engine.snapshot(), changedIds, source));
      return {};
    };
    const variants = new AgentVariants(engine, projectDir, {
      compileSections: (request) => counted(() => runtime.compileSections(request)),
      measureRoots: runtime.measureRoots,
    });
    const args = { request_id: 'r', base_revision: 0, width: 1200, height: 800, items };
    const whole = await timed(async () => {
      const { complete, items: rows } = await variants.execute(args, 'trn_1', commit, 'bench');
      // A batch with a failed item would have done less work, so it stops the benchmark with the
      // first error found.
      if (!complete) throw new Error(rows.find(({ error }) => error)?.error);
    });
    ratios.push(whole / parts);
  }
  return median(ratios);
}

/**
 * Fills the parameter of `documentOf` where no frame is wanted.
 */
const noFrame: CanvasFrame = { id: 'f', name: '', x: 0, y: 0, width: 1, height: 1, revision: 0, children: [] };

/** Milliseconds for each text, on a long page of short lines in columns. */
function measureTexts(count: number): number {
  const elements = Array.from({ length: count }, (_, at): RenderedElement => {
    // Six columns 200 pixels apart hold texts 180 wide, in rows of 20 with texts 18 high, so no
    // two overlap. Text 7 lies at x 200, y 20.
    const rect = { x: (at % 6) * 200, y: Math.floor(at / 6) * 20, width: 180, height: 18 };
    return {
      layerId: `lyr_${at}`,
      layerName: `Text ${at}`,
      kind: 'text',
      parentId: 'frm_1',
      ancestorIds: [],
      styles: { writingMode: 'horizontal-tb', textOrientation: 'mixed', opacity: '1', mixBlendMode: 'normal' },
      rect,
      clientRects: [rect],
      clientWidth: 180,
      clientHeight: 18,
      scrollWidth: 180,
      scrollHeight: 18,
      overflowX: 'visible',
      overflowY: 'visible',
      position: 'static',
      fontSizePx: 14,
      fontWeight: 400,
      color: 'rgb(0, 0, 0)',
      effectiveBgColor: 'rgb(255, 255, 255)',
      textLength: 9,
      rawText: 'Some text',
    };
  });
  // Leaves room for all the texts: 600 of them take 100 rows or 2,000 pixels, and the frame is
  // 2,400 high.
  const frameRect = { x: 0, y: 0, width: 1200, height: count * 4 };
  const times = Array.from({ length: 30 }, () => {
    const started = performance.now();
    auditRenderedMetrics({ elapsedMs: 0, frameRect, elements, fonts: [] });
    return performance.now() - started;
  });
  // Dividing by the count makes runs of different sizes comparable, and the median of 30 runs
  // discounts slow first ones.
  return median(times) / count;
}
