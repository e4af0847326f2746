import { variantIndex } from '../design/variant-targets';
import { CanvasError } from '../document/canvas-error';
import type { Fields } from '../document/fields';
import {
  type FrameLocation,
  findFrameInDoc,
  findItemInDoc,
  isFrameLocation,
  type LayerLocation,
} from '../document/find-layer';
import { pageOrder } from '../document/page-items';
import type { CanvasDocument, CanvasFrame } from '../document/types';
import { pruneLayers } from './arguments/layer-tree';
import { type CanvasTool, canvasIdOf } from './tool';
import { okText } from './tool-result';
import { textArgument } from './write-rules';

const DEFAULT_DEPTH = 16;
const MAX_DEPTH = 24;
/** Characters. Of a longer answer agents would lose the middle. */
const LONGEST_ANSWER = 60_000;

export const getTree: CanvasTool = async (server, call, args) => {
  const engine = await server.getEngine(call.projectDir, canvasIdOf(args));
  const doc = engine.snapshot();
  const { announcements } = server;
  const answer = (read: (depth: number) => Fields, asked: readonly string[] = []) => {
    const { fields, text } = fitting(args, read);
    // Cut off by a depth that the agent chose, it is an overview.
    server.sights.read(engine, call, doc.revision, fields, isDepthAsked(args) ? [] : asked);
    return okText(text);
  };
  const ids = Array.isArray(args.layer_ids) ? args.layer_ids.filter((id) => typeof id === 'string') : [];
  const frameId = textArgument(args.frame_id);
  const head = { canvas_id: doc.id, revision: doc.revision };
  if (ids.length > 0) {
    const items = findMatches(doc, new Set(ids));
    const variants = variantIndex(doc).filter(({ target_id }) => ids.includes(target_id));
    announcements.presence(call, doc, 'inspect', items.map(idOf));
    return answer((depth) => ({ ...head, matches: items.map((item) => row(item, depth)), variants }), items.map(idOf));
  }
  if (frameId?.trim()) {
    const frame = findFrameInDoc(doc, frameId)?.frame;
    if (!frame) throw new CanvasError('NOT_FOUND', `Frame "${frameId}" not found.`);
    announcements.presence(call, doc, 'inspect', [frame.id]);
    return answer((depth) => ({ ...head, frame: frameRow(frame, depth) }), [frame.id]);
  }
  return answer((depth) => wholeDocument(doc, depth));
};

const isDepthAsked = (args: Fields): args is { max_depth: number } => typeof args.max_depth === 'number';

/** Without a depth that was asked for, as deep as the answer has room. */
function fitting(args: Fields, read: (depth: number) => Fields): { fields: Fields; text: string } {
  const isAsked = isDepthAsked(args);
  let depth = isAsked ? Math.min(MAX_DEPTH, Math.max(1, Math.floor(args.max_depth))) : DEFAULT_DEPTH;
  for (; ; depth -= 1) {
    const fields = read(depth);
    const text = JSON.stringify(fields);
    if (isAsked || text.length <= LONGEST_ANSWER || depth === 0) return { fields, text };
  }
}

/** With depth 0 not even the frame's own layers have room. */
function frameRow({ children, ...frame }: CanvasFrame, depth: number): Fields {
  if (depth === 0) return { ...frame, childCount: children.length };
  return { ...frame, children: pruneLayers(children, depth) };
}

function wholeDocument(doc: CanvasDocument, depth: number): Fields {
  const { id: canvas_id, name, revision, tokens, pages } = doc;
  return {
    canvas_id,
    name,
    revision,
    tokens,
    pages: pages.map((page) => ({
      id: page.id,
      name: page.name,
      order: pageOrder(page),
      frames: page.frames.map((frame) => frameRow(frame, depth)),
      layers: pruneLayers(page.layers ?? [], depth),
    })),
  };
}

type Item = FrameLocation | LayerLocation;
const idOf = (item: Item) => (isFrameLocation(item) ? item.frame : item.layer).id;

/** Page by page, loose layers first; a frame brings along what lies in it. */
function findMatches(doc: CanvasDocument, ids: ReadonlySet<string>): Item[] {
  const items = [...ids].flatMap((id) => findItemInDoc(doc, id) ?? []);
  return doc.pages.flatMap((page) => [
    ...items.filter((item) => item.page === page && !item.frame),
    ...page.frames.flatMap((frame) => {
      const inside = items.filter((item) => item.frame === frame);
      const whole = inside.find(isFrameLocation);
      return whole ? [whole] : inside;
    }),
  ]);
}

function row(item: Item, depth: number): Fields {
  if (isFrameLocation(item)) return frameRow(item.frame, depth);
  const { frame } = item;
  const [layer] = pruneLayers([item.layer], Math.max(1, depth));
  return frame ? { frame_id: frame.id, frame_revision: frame.revision, layer } : { frame_id: null, layer };
}
