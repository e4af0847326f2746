import { CanvasError } from '../../document/canvas-error';
import { type Fields, isRecord, textOf } from '../../document/fields';
import type { LayerNode } from '../../document/types';
import type { LayerPatch } from '../../engine/plan-edits';
import { DRAWING_FIELDS } from '../../markup/css-declarations';
import { designFields, keepLines, readIconName } from './design-fields';

export const layoutFields: ReadonlySet<string> = new Set(DRAWING_FIELDS.layout.map(([field]) => field));
const LAYOUT_PROPERTIES = new Set(DRAWING_FIELDS.layout.map(([, property]) => property));

/** Keys that the operations take, by the words of the engine and in the tools' own spelling. */
const OPERATIONS = {
  set_icon: ['size', 'color', 'strokeWidth', 'iconName', 'catalog'],
  replace_path: ['viewBox', 'primitives', 'stroke', 'strokeWidth', 'fill'],
  move: ['x', 'y'],
  resize: ['width', 'height'],
  reorder: ['index', 'frameId', 'parentId'],
} as const;

/** What has to be known of a layer that is to be changed: kinds draw their fields differently. */
type ChangedLayer = Pick<LayerNode, 'kind' | 'typography'>;

/** One change as an agent describes it. */
export function mapRawPatch(given: unknown, find: (id: string) => ChangedLayer | undefined): LayerPatch {
  const raw = isRecord(given) ? given : {};
  const layerId = typeof raw.layer_id === 'string' && raw.layer_id.trim() ? raw.layer_id : undefined;
  if (layerId === undefined) {
    throw new CanvasError('INVALID_INPUT', 'Each patch must include a non-empty layer_id.');
  }
  checkLayout(raw.set_layout);
  const layer = find(layerId);
  const kind = layer?.kind ?? 'frame';
  const { style, layout, effects, typography, own } = designFields(
    { kind, takesLayout: kind === 'frame' },
    {
      style: raw.set_style,
      layout: raw.set_layout,
      effects: raw.set_effects,
      typography: raw.set_typography,
    },
  );
  const setIcon = operation(raw, 'set_icon');
  const icon = {
    ...(kind === 'icon' && own),
    ...setIcon,
    ...(setIcon?.iconName !== undefined && readIconName(setIcon.iconName)),
  };
  const path = { ...(kind === 'path' && own), ...operation(raw, 'replace_path') };
  const setText = textOf(raw.set_text);
  if (kind === 'text') keepLines(setText, { ...layer?.typography, ...typography }, typography);
  const { move, resize, reorder } = {
    move: operation(raw, 'move'),
    resize: operation(raw, 'resize'),
    reorder: operation(raw, 'reorder'),
  };
  return {
    layerId,
    ...(typeof raw.rename === 'string' && { rename: raw.rename }),
    ...(typeof raw.visible === 'boolean' && { visible: raw.visible }),
    ...(typeof raw.locked === 'boolean' && { locked: raw.locked }),
    ...notEmpty('setStyle', style),
    // Also an empty one counts: the engine refuses it for what holds no layers.
    ...(isRecord(raw.set_layout) ? { setLayout: layout } : notEmpty('setLayout', layout)),
    ...notEmpty('setEffects', effects),
    ...(setText !== undefined && { setText }),
    ...notEmpty('setTypography', typography),
    ...notEmpty('setIcon', icon),
    ...notEmpty('replacePath', path),
    ...(move && { move }),
    ...(resize && { resize }),
    // Without an index the layer goes behind the others of its new place.
    ...(reorder && { reorder: { index: Number.MAX_SAFE_INTEGER, ...reorder } }),
  };
}

function checkLayout(layout: unknown): void {
  const unknown = Object.keys(isRecord(layout) ? layout : {}).filter((key) => {
    const property = key.replaceAll(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
    return !layoutFields.has(key) && !LAYOUT_PROPERTIES.has(property);
  });
  if (unknown.length === 0) return;
  throw new CanvasError(
    'INVALID_INPUT',
    `Unknown set_layout fields: ${unknown.join(', ')}. Use set_style for position, x, y and dimensions.`,
  );
}

function operation(raw: Fields, name: keyof typeof OPERATIONS): Fields | undefined {
  const given = raw[name];
  if (!isRecord(given)) return undefined;
  const known: readonly string[] = OPERATIONS[name];
  const entries = Object.entries(given).map(([key, value]): [string, unknown] => [
    key.replaceAll(/_([a-z])/g, (_, letter: string) => letter.toUpperCase()),
    value,
  ]);
  const unknown = entries.filter(([key]) => !known.includes(key)).map(([key]) => key);
  if (unknown.length === 0) return Object.fromEntries(entries);
  throw new CanvasError('INVALID_INPUT', `Unknown ${name} fields: ${unknown.join(', ')}. Use ${known.join(', ')}.`);
}

function notEmpty<Name extends string>(name: Name, fields: Fields): Partial<Record<Name, Fields>> {
  return Object.keys(fields).length > 0 ? ({ [name]: fields } as Record<Name, Fields>) : {};
}
