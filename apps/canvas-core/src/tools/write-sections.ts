import { invalidInput } from '../design/checked-arguments';
import { readFrameChanges, readScope } from '../design/contract-checks';
import { prepareAgentLayer } from '../design/layer-names';
import { pageGeometry } from '../design/page-placement';
import { CanvasError } from '../document/canvas-error';
import { isRecord } from '../document/fields';
import { findFrameInDoc } from '../document/find-layer';
import { getLayerNumericBounds, withoutMargins } from '../document/layer-box';
import { mergeCanvasTokens } from '../document/new-document';
import type { CanvasDocument, CanvasPage, LayerNode } from '../document/types';
import type { CompiledSection } from '../engine/section-writes';
import type { SectionInput } from '../render/render-records';
import { resolveTargetNames } from './arguments/layer-tree';
import { readSizing, type Sizing } from './arguments/layers';
import { readTokens } from './arguments/tokens';
import { checkCss } from './checked-css';
import { confirmWrite } from './confirm-write';
import { keepIds } from './kept-ids';
import type { CanvasTool } from './tool';
import { okJson } from './tool-result';
import { canvasOfWrite, findPlace, numberOf, pageOfWrite, targetPage, trimmed, writeMeta } from './write-rules';

/** Between the roots that one write puts onto a page. */
const ROOT_GAP = 24;

interface RawSection extends SectionInput {
  readonly sizing?: Sizing;
  /** Names of what nobody reads, as of styles under another name. */
  readonly unknown: readonly string[];
}

const SECTION_FIELDS = ['id', 'name', 'sizing', 'html', 'css'];

export const writeSections: CanvasTool = async (server, call, args) => {
  const { projectDir, signal } = call;
  const { width, height, x, y, replace_all } = args;
  const tokens = readTokens(args.tokens);
  if (!Array.isArray(args.sections)) throw invalidInput('sections[] is required.');
  const frameId = trimmed(args.frame_id) ?? null;
  const canvasId = trimmed(args.canvas_id);
  if (frameId && (!canvasId || canvasId === 'new')) {
    throw invalidInput('canvas_id is required when frame_id is specified.');
  }
  const sections = args.sections.map(readSection);
  const fallbackName = trimmed(sections[0]?.name) ?? 'Untitled canvas';
  const engine = await canvasOfWrite(server, call, args, { takesActive: true, fallbackName });
  const scope = readScope('write', args.frame_revision_scope, frameId);
  const meta = writeMeta(call, args, scope, server.sights.known(engine, call, scope.frameRevisionScope));
  const start = engine.snapshot();
  const frameChanges = readFrameChanges(args.frame, frameId);
  const pageId = pageOfWrite(start, args, frameId).id;
  const frame = frameId ? findFrameInDoc(start, frameId)?.frame : undefined;
  if (frameId && !frame) throw new CanvasError('NOT_FOUND', `Frame "${frameId}" not found.`);
  const runtime = server.mustRender();
  if (frameChanges?.background) await checkCss(server, [['background', frameChanges.background]]);

  const withTokens = (doc: CanvasDocument) =>
    tokens ? { ...doc, tokens: mergeCanvasTokens(doc.tokens, tokens) } : doc;
  const compiled = await runtime.compileSections({
    projectDir,
    doc: withTokens(start),
    frame: frame && { ...frame, ...frameChanges },
    viewportWidth: numberOf(width),
    viewportHeight: numberOf(height),
    sections,
  });
  const old = frame ? frame.children : (targetPage(start, pageId).layers ?? []);
  const kept = keepIds(
    compiled.sections.map((section, index) => prepareSection(section, sections[index], !frame)),
    old,
  );
  let prepared = kept.sections;
  let before = start;
  if (!frame) {
    const roots = prepared.flatMap(({ layers }) => layers);
    const givenX = numberOf(x);
    const givenY = numberOf(y);
    const oldPlaces = placesOfOld(targetPage(start, pageId), prepared);
    const { doc, place } = await findPlace(
      call,
      engine,
      async (current) => {
        const page = targetPage(current, pageId);
        const measured = givenX === undefined ? page : { ...page, layers: [] };
        const geometry = await pageGeometry(runtime, projectDir, withTokens(current), measured, roots.slice(0, -1));
        return placeRoots(roots, {
          first: givenX ?? geometry.nextX,
          baseY: givenY ?? 0,
          widthOf: geometry.placementWidth,
          old: (root) => ({
            x: givenX === undefined ? oldPlaces.get(root)?.x : undefined,
            y: givenY === undefined ? oldPlaces.get(root)?.y : undefined,
          }),
        });
      },
      givenX !== undefined,
    );
    before = doc;
    prepared = prepared.map((section) => ({
      ...section,
      layers: section.layers.map((layer) => place.get(layer) ?? layer),
    }));
  }

  signal?.throwIfAborted();
  const result = engine.writeSections(
    {
      pageId,
      frameId,
      frameChanges,
      tokens,
      sections: prepared,
      replaceAll: replace_all === true,
      idempotencyKeyInput: { pageId, frameId, x, y, width, height, sections, replaceAll: replace_all === true },
    },
    { ...meta, baseRevision: meta.baseRevision ?? (scope.frameRevisionScope && frame ? frame : start).revision },
  );
  const { doc, fields } = await confirmWrite(server, call, engine, {
    before,
    result,
    writtenFrameId: frame?.id,
    source: Object.fromEntries(Object.entries(compiled.sourceStyles).map(([id, styles]) => [kept.idOf(id), styles])),
    rewrittenIds: result.data.layerIds,
    compileWarnings: compiled.renderWarnings,
  });
  const written = frame && findFrameInDoc(doc, frame.id)?.frame;
  if (frame && result.replayed) server.announcements.writeSettled(call, args);
  const { layerIds } = result.data;
  return okJson({
    canvas_id: doc.id,
    canvas_name: doc.name,
    frame_id: frameId,
    frame_name: written?.name ?? null,
    target_names: resolveTargetNames(doc, layerIds),
    ...fields,
    frame_revision: written?.revision,
    layer_ids: layerIds,
    replayed: result.replayed,
  });
};

function readSection(section: unknown): RawSection {
  if (!isRecord(section) || typeof section.id !== 'string' || typeof section.html !== 'string') {
    throw invalidInput('Each section requires string id and html.');
  }
  const { id, name, html, css } = section;
  return {
    id,
    sizing: readSizing(section.sizing),
    unknown: Object.keys(section).filter((field) => !SECTION_FIELDS.includes(field)),
    ...(typeof name === 'string' && { name }),
    html,
    ...(typeof css === 'string' && { css }),
  };
}

/** A section's name is that of its root when it has only one. */
function prepareSection(section: CompiledSection, given: RawSection | undefined, isOnPage: boolean): CompiledSection {
  const name = section.layers.length === 1 ? given?.name : undefined;
  const { warnings = [], layers } = section;
  const passedOver = given?.unknown.length
    ? [`Unknown section fields: ${given.unknown.join(', ')}. Use ${SECTION_FIELDS.join(', ')}.`]
    : [];
  return {
    ...section,
    warnings: [...warnings, ...passedOver],
    layers: layers.map((layer) => prepareAgentLayer(layer, isOnPage, given?.sizing, name)),
  };
}

type Place = { readonly x?: number; readonly y?: number };

/** Where the roots of sections lie that are written again, for the roots that take their places. */
function placesOfOld({ layers = [] }: CanvasPage, sections: readonly CompiledSection[]): Map<LayerNode, Place> {
  return new Map(
    sections.flatMap((section) => {
      const old = layers.filter(({ sectionId }) => sectionId === section.id);
      return section.layers.flatMap((root, index): [LayerNode, Place][] => {
        const before = old[index];
        return before ? [[root, getLayerNumericBounds(before)]] : [];
      });
    }),
  );
}

interface Places {
  readonly first: number | (() => number);
  readonly baseY: number;
  readonly widthOf: (layer: LayerNode) => number;
  readonly old: (root: LayerNode) => Place;
}

/** Roots side by side, except those that had a place or were given one in their HTML. */
function placeRoots(
  roots: readonly LayerNode[],
  { first, baseY, widthOf, old }: Places,
): ReadonlyMap<LayerNode, LayerNode> {
  const placed = new Map<LayerNode, LayerNode>();
  let next: number | undefined;
  for (const [index, root] of roots.entries()) {
    const { style = {} } = root;
    const before = old(root);
    const x = numberOf(style.x) ?? before.x ?? next ?? (typeof first === 'number' ? first : first());
    placed.set(root, { ...root, style: { ...withoutMargins(style), x, y: style.y ?? before.y ?? baseY } });
    if (index < roots.length - 1) next = x + widthOf(root) + ROOT_GAP;
  }
  return placed;
}
