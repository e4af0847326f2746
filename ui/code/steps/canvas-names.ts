import { isPlainObject } from '@varnok/desktop/shared/values';
import type { CanvasMention } from '../message/composer-tokens';
import type { CanvasAction } from './tool-vocabulary';

/*
 * Canvas tools speak in ids. Names are learnt from what the user mentioned and
 * from the results of earlier calls, so that later steps can show them.
 */

/** Canvas, frame and layer ids with their names. */
export type CanvasNames = Pick<Map<string, string>, 'get' | 'set' | 'has'>;

/** Names learnt by one part of a session, over those learnt before it. */
export class LearntNames implements CanvasNames {
  readonly #own = new Map<string, string>();
  readonly #before: CanvasNames | undefined;

  constructor(before?: CanvasNames) {
    this.#before = before;
  }

  get(id: string): string | undefined {
    return this.#own.get(id) ?? this.#before?.get(id);
  }

  has(id: string): boolean {
    return this.get(id) !== undefined;
  }

  set(id: string, name: string): Map<string, string> {
    return this.#own.set(id, name);
  }
}

const CANVAS_ID_PATTERN = /^(?:cnv|frm|lyr|sec|page|op)_[a-z0-9_-]+$/i;

/** Nothing for what is no text, empty, or an id in place of a name. */
export function cleanCanvasName(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const name = value
    .replace(/[\u0000-\u0008\u000b-\u001f\u007f]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
  return name === '' || CANVAS_ID_PATTERN.test(name) ? undefined : name;
}

export function cleanNameList(value: unknown): string[] {
  return Array.isArray(value) ? value.flatMap((item) => cleanCanvasName(item) ?? []) : [];
}

/** The entries of a list that are records. */
export function recordsOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isPlainObject) : [];
}

/** Layers may lie in layers, as deep as an agent likes. */
function collectLayerNames(layers: unknown, names: CanvasNames) {
  const waiting = recordsOf(layers).reverse();
  for (let layer = waiting.pop(); layer; layer = waiting.pop()) {
    learn(names, layer.id, layer.name);
    waiting.push(...recordsOf(layer.children).reverse());
  }
}

function collectNodeNames(node: unknown, names: CanvasNames) {
  collectLayerNames([node], names);
}

function learn(names: CanvasNames, id: unknown, name: unknown) {
  const clean = cleanCanvasName(name);
  if (typeof id === 'string' && id !== '' && clean !== undefined) names.set(id, clean);
}

/** What the user called a canvas or a layer; names learnt from the canvas itself win. */
export function rememberReferenceNames(canvas: CanvasMention, names: CanvasNames) {
  if (!names.has(canvas.canvasId)) learn(names, canvas.canvasId, canvas.canvasName);
  const [layer, ...more] = canvas.layerIds;
  if (layer !== undefined && more.length === 0 && !names.has(layer)) learn(names, layer, canvas.label);
}

/** Learns from the result of a finished call. */
export function harvestCanvasNames(
  action: CanvasAction,
  input: Record<string, unknown>,
  result: Record<string, unknown> | undefined,
  names: CanvasNames,
) {
  if (!result || result.error) return;
  const canvasName = result.canvas_name ?? (action === 'get_tree' ? result.name : undefined);
  learn(names, result.canvas_id ?? input.canvas_id, canvasName);
  learn(names, result.frame_id ?? input.frame_id, result.frame_name);
  for (const canvas of recordsOf([result.canvas, ...recordsOf(result.canvases)])) learn(names, canvas.id, canvas.name);
  collectNodeNames(result.frame, names);
  collectNodeNames(result.layer, names);
  learn(names, result.layer_id, result.layer_name);
  for (const page of recordsOf(result.pages)) {
    collectLayerNames(page.frames, names);
    collectLayerNames(page.layers, names);
  }
  for (const match of recordsOf(result.matches)) {
    for (const node of [match, match.node, match.layer]) collectNodeNames(node, names);
  }
  const { updated_ids: ids, target_names: targets } = result;
  if (Array.isArray(ids) && Array.isArray(targets)) ids.forEach((id, at) => learn(names, id, targets[at]));
  if (action === 'edit_layers')
    for (const patch of recordsOf(input.patches)) learn(names, patch.layer_id, patch.rename);
}
