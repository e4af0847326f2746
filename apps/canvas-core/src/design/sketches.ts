/*
 * Turns rough ideas written as HTML into small pictures and a report, without writing to any
 * canvas. Each item is parsed, compiled to a single layer, put in a frame of a throwaway document
 * and captured, one after the other. Wrong dimensions or a missing list reject the whole call,
 * while an error in one item becomes a row of the report and the rest go on. A given canvas is
 * read once at the start for its tokens, and its revision is compared again at the end.
 */
import { summarizeAgentRenderWarnings } from '../audit/warning-texts';
import { CanvasError } from '../document/canvas-error';
import { type Fields, isRecord } from '../document/fields';
import { makeId } from '../document/ids';
import { withoutMargins } from '../document/layer-box';
import { createCanvasDocument } from '../document/new-document';
import type { CanvasDocument, CanvasFrame, LayerNode } from '../document/types';
import type { CanvasSessionEngine } from '../engine/session-engine';
import type { CanvasRuntime, SourceStylesById } from '../render/render-records';
import { invalidInput, positiveNumber, requiredText } from './checked-arguments';
import { prepareAgentLayer } from './layer-names';
import type { ImagePart } from './visual-references';

/** One alternative as an agent describes it. */
export interface VariantDesign {
  readonly name: string;
  /** The idea in words. */
  readonly direction: string;
  readonly html: string;
  readonly css?: string;
}

/**
 * Runs of whitespace and middle dots in the name become one space, so 'Calm · Editorial' turns
 * into 'Calm Editorial'. A css value that is not a string is dropped without an error, unlike the
 * three required texts.
 */
export function parseDesign(value: unknown): VariantDesign {
  if (!isRecord(value)) throw invalidInput('Provide one object per alternative.');
  const name = requiredText(value, 'name').replace(/[\s·]+/g, ' ');
  // The name is checked a second time because the replacement can change what is left of it: '·'
  // alone is now a single space.
  return {
    name: requiredText({ name }, 'name'),
    direction: requiredText(value, 'direction'),
    html: requiredText(value, 'html'),
    ...(typeof value.css === 'string' && { css: value.css }),
  };
}

/** A design as one layer of the given size. */
export interface CompiledDesign {
  readonly sectionId: string;
  readonly layer: LayerNode;
  readonly sourceStyles: SourceStylesById;
  /** About fonts and icons, then about the markup. */
  readonly warnings: readonly string[];
}

/**
 * Compiles the markup as one section with the target size as its viewport, then forces the
 * resulting root layer to exactly that size. Rejects if the runtime does or if the markup has no
 * root or several.
 */
export async function compileDesign(
  runtime: Pick<CanvasRuntime, 'compileSections'>,
  projectDir: string,
  doc: CanvasDocument,
  { name, html, css }: VariantDesign,
  width: number,
  height: number,
): Promise<CompiledDesign> {
  const sectionId = makeId('sec');
  const { sections, sourceStyles, renderWarnings } = await runtime.compileSections({
    projectDir,
    doc,
    viewportWidth: width,
    viewportHeight: height,
    sections: [{ id: sectionId, name, html, css }],
  });
  // Layers of all returned sections are counted together: two sibling elements at the top level
  // leave one in others, and empty markup leaves root undefined.
  const [root, ...others] = sections.flatMap(({ layers }) => layers);
  if (!root || others.length > 0) throw invalidInput('Use one editable HTML root for this alternative.');
  const layer = withOwnMargins(prepareAgentLayer(root, false, 'authored', name));
  // Width and height come after the layer's own style, so they win over whatever size the markup
  // set: 1280 becomes '1280px'.
  return {
    sectionId,
    layer: { ...layer, name, style: { ...layer.style, width: `${width}px`, height: `${height}px` } },
    sourceStyles,
    warnings: [...renderWarnings, ...sections.flatMap(({ warnings = [] }) => warnings)],
  };
}

/** Its own margin, or that of a first heading, would push the whole design down, and its end out of the picture. */
function withOwnMargins(layer: LayerNode): LayerNode {
  const placed = { ...layer, style: withoutMargins(layer.style) };
  const display = layer.layout?.display;
  // Flex and grid containers keep their display. Changing it would undo their layout, and margins
  // of their children do not collapse through them anyway.
  if (placed.kind !== 'frame' || (display !== undefined && display !== 'block')) return placed;
  // flow-root lays children out as block does but starts a new formatting context, so a first
  // heading's top margin stays inside the layer.
  return { ...placed, layout: { ...layer.layout, display: 'flow-root' } };
}

interface SketchRow {
  /** From 0, as in the request. */
  readonly index: number;
  /** From 1. */
  readonly image: number;
  readonly name: string;
  readonly direction: string;
  readonly warnings: readonly string[];
}
/**
 * A failed idea has no image number; its index is what ties it to the request.
 */
interface FailedSketch {
  readonly index: number;
  readonly error: string;
  readonly message: string;
}

export interface SketchReport {
  readonly sketches: readonly (SketchRow | FailedSketch)[];
  readonly width: number;
  readonly height: number;
  readonly scale: number;
  readonly saved: false;
  /**
   * This and the next two fields are present only when a canvas was passed in.
   */
  readonly canvas_id?: string;
  readonly revision?: number;
  /** Whether the canvas that lent its tokens changed meanwhile. */
  readonly stale?: boolean;
  readonly guidance: string;
}

/** Pixels of a thumbnail's longer side: enough to compare ideas, and cheap to look at. */
const LONGEST_SIDE = 640;
const GUIDANCE =
  'Compare the images against the brief at this scale. Choose, combine or discard ideas. These are unsaved previews. Develop only the requested deliverable with normal Canvas writes and check the final capture.';

/** Pictures of rough ideas; no canvas changes. A canvas may lend its tokens. */
export async function renderSketches(
  args: Fields,
  runtime: Pick<CanvasRuntime, 'compileSections' | 'captureFrame'>,
  projectDir: string,
  engine?: CanvasSessionEngine,
): Promise<{ images: ImagePart[]; report: SketchReport }> {
  const width = positiveNumber(args, 'width');
  const height = positiveNumber(args, 'height');
  // Fractions such as 0.5 are positive but less than a pixel, so the smaller side is checked on
  // its own.
  if (Math.min(width, height) < 1) throw invalidInput('Sketch dimensions must be at least one pixel.');
  const { items } = args;
  if (!Array.isArray(items) || items.length === 0) throw invalidInput('Provide sketches in items.');
  // Taken once before the first await, so all sketches share the same tokens even if the canvas is
  // edited while they are drawn.
  const canvas = engine?.snapshot();
  // 1280 by 800 gives 640 / 1280 = 0.5. 320 by 200 would give 2 and is held at 1, so small
  // sketches are not enlarged.
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));

  // Parsing happens inside this async function, so a malformed item rejects its promise and is
  // caught in the loop like a failed capture.
  const draw = async (item: unknown) => {
    const design = parseDesign(item);
    const empty = createCanvasDocument(design.name);
    // Only the tokens are borrowed; the id, pages and everything else come from the new document.
    const doc = canvas ? { ...empty, tokens: canvas.tokens } : empty;
    const { layer, warnings } = await compileDesign(runtime, projectDir, doc, design, width, height);
    const frame: CanvasFrame = {
      id: makeId('frm'),
      name: design.name,
      x: 0,
      y: 0,
      width,
      height,
      revision: 0,
      children: [layer],
    };
    // The frame goes into the document as well as into the request, so both describe the same
    // content.
    const pages = doc.pages.map((page) => ({ ...page, frames: [frame] }));
    const picture = await runtime.captureFrame({ projectDir, doc: { ...doc, pages }, frame, scale });
    return { design, data: picture.pngBase64, warnings: [...warnings, ...picture.warnings] };
  };

  const images: ImagePart[] = [];
  const sketches: (SketchRow | FailedSketch)[] = [];
  // Awaiting each item in turn keeps images and rows in the order of the request.
  for (const [index, item] of items.entries()) {
    try {
      const { design, data, warnings } = await draw(item);
      images.push({ type: 'image', mimeType: 'image/png', data });
      const { name, direction } = design;
      const summary = summarizeAgentRenderWarnings(warnings);
      // The picture was pushed just before, so images.length is already its number counted from 1.
      sketches.push({ index, image: images.length, name, direction, warnings: summary });
    } catch (error) {
      const code = error instanceof CanvasError ? error.code : 'INTERNAL_ERROR';
      sketches.push({
        index,
        error: code,
        message: error instanceof Error ? error.message : 'Canvas operation failed.',
      });
    }
  }
  // Without a canvas this is undefined, and spreading it into the report adds no fields. stale
  // compares the live revision with the one of the snapshot, so an edit made during the drawing
  // shows up.
  const source = canvas &&
    engine && { canvas_id: canvas.id, revision: canvas.revision, stale: engine.revision !== canvas.revision };
  return { images, report: { sketches, width, height, scale, saved: false, ...source, guidance: GUIDANCE } };
}
