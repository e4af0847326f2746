/*
 * Turns one change as an agent writes it into the LayerPatch that the engine takes. mapRawPatch
 * first refuses unknown fields and values of the wrong type, then looks up the layer, because its
 * kind decides how designFields sorts the four style maps. Values that CSS gave but that belong to
 * another operation are moved out of the style: strokes, the size of icons, and the place and size
 * of screens. Those helpers change the style map in place, so they must run before the result is
 * put together. Explicit operations win over what was derived from CSS.
 */
import { CanvasError } from '../../document/canvas-error';
import { type Fields, isRecord, textOf } from '../../document/fields';
import { parsePx } from '../../document/layer-box';
import type { LayerNode } from '../../document/types';
import type { LayerPatch } from '../../engine/plan-edits';
import { DRAWING_FIELDS } from '../../markup/css-declarations';
import { camelCase, designFields, keepLineHeight, keepLines, readIconName } from './design-fields';
import { keepStroke } from './strokes';

/**
 * Field names and CSS property names come from the same table, so a layout field added there is
 * accepted in both spellings by checkLayout.
 */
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

/**
 * These lists feed both the PatchField type and the PATCH_FIELDS table, so a name added to one of
 * them is typed and accepted at once, but mapRawPatch still has to read it.
 */
const TEXTS = ['layer_id', 'rename', 'set_text'] as const;
const FLAGS = ['visible', 'locked'] as const;
const STYLES = ['set_style', 'set_layout', 'set_effects', 'set_typography'] as const;
export type PatchField = (typeof TEXTS | typeof FLAGS | typeof STYLES)[number] | keyof typeof OPERATIONS;

/** What each field of a patch takes; anything else would be passed over without a word. */
const PATCH_FIELDS = new Map<string, { readonly takes: string; readonly fits: (value: unknown) => boolean }>([
  ...TEXTS.map((name) => [name, { takes: 'a text', fits: (value: unknown) => textOf(value) !== undefined }] as const),
  ...FLAGS.map(
    (name) => [name, { takes: 'true or false', fits: (value: unknown) => typeof value === 'boolean' }] as const,
  ),
  ...[...STYLES, ...Object.keys(OPERATIONS)].map((name) => [name, { takes: 'an object', fits: isRecord }] as const),
]);

/** What is to be changed: kinds draw their fields differently, and screens have a place and a size of their own. */
type ChangedItem = Pick<LayerNode, 'kind' | 'style' | 'typography'> & { readonly isScreen?: true };

/** One change as an agent describes it. */
export function mapRawPatch(patch: unknown, find: (id: string) => ChangedItem | undefined): LayerPatch {
  // What isn't an object is treated as an empty patch and so ends in the error about layer_id.
  const raw = isRecord(patch) ? patch : {};
  // Trimming only serves to detect a blank id; the id itself goes on as it was written.
  const layerId = typeof raw.layer_id === 'string' && raw.layer_id.trim() ? raw.layer_id : undefined;
  if (layerId === undefined) {
    throw new CanvasError('INVALID_INPUT', 'Each patch must include a non-empty layer_id.');
  }
  const unknown = Object.keys(raw).filter((key) => !PATCH_FIELDS.has(key));
  if (unknown.length > 0) {
    const known = [...PATCH_FIELDS.keys()].join(', ');
    throw new CanvasError('INVALID_INPUT', `Unknown patch fields: ${unknown.join(', ')}. Use ${known}.`);
  }
  for (const [name, { takes, fits }] of PATCH_FIELDS) {
    const value = raw[name];
    // Models write null for what they leave out.
    if (value === undefined || value === null || fits(value)) continue;
    throw new CanvasError('INVALID_INPUT', `${name} takes ${takes}.`);
  }
  // Has to see the raw names, before designFields sorts them into its maps.
  checkLayout(raw.set_layout);
  const layer = find(layerId);
  // When nothing is found under the id, the patch is read as one for a frame. No error is raised
  // here, and the id goes on in the result.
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
  // The present stroke fills in what the change leaves out: with {color: "black", width: 2} there,
  // a stroke of {color: "red"} becomes {color: "red", width: 2}.
  keepStroke(layer?.style ?? {}, style);
  const setIcon = operation(raw, 'set_icon');
  // Later spreads win: fields drawn from the style, then set_icon as given, then what readIconName
  // makes of the name, and last the size as a number.
  const icon = {
    ...(kind === 'icon' && own),
    ...setIcon,
    ...(setIcon?.iconName !== undefined && readIconName(setIcon.iconName)),
    ...pixels('set_icon', present({ size: setIcon?.size })),
  };
  const path = { ...(kind === 'path' && own), ...operation(raw, 'replace_path') };
  const rename = textOf(raw.rename);
  const setText = textOf(raw.set_text);
  if (kind === 'text') keepLines(setText, { ...layer?.typography, ...typography }, typography);
  keepLineHeight(layer?.typography ?? {}, typography);
  // Must come before the return, as both helpers delete from style what they take over; otherwise
  // the same width would be sent in setStyle and in resize.
  const place = layer?.isScreen ? placeOfScreen(style) : kind === 'icon' ? { resize: sizeOfIcon(style) } : {};
  const move = pixels('move', { ...place.move, ...operation(raw, 'move') });
  const size = { ...place.resize, ...operation(raw, 'resize') };
  // Screens and icons need numbers, so "50%" is refused for them. Icons drop empty sides first.
  // For other layers the values pass as they were written.
  const resize = layer?.isScreen ? pixels('resize', size) : kind === 'icon' ? pixels('resize', present(size)) : size;
  const reorder = operation(raw, 'reorder');
  // The default is itself a whole number, so the check below also passes when there is no reorder
  // at all.
  const index = reorder?.index ?? Number.MAX_SAFE_INTEGER;
  if (typeof index !== 'number' || !Number.isInteger(index)) {
    throw new CanvasError('INVALID_INPUT', 'reorder.index takes a whole number, 0 for the first place.');
  }
  return {
    layerId,
    ...(rename !== undefined && { rename }),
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
    ...notEmpty('move', move),
    ...notEmpty('resize', resize),
    // Without an index the layer goes behind the others of its new place.
    ...(reorder && { reorder: { ...reorder, index } }),
  };
}

/** Without what models leave out by writing null. */
function present(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined && value !== null));
}

/** Pixels as numbers, however they were written. */
function pixels(name: 'move' | 'resize' | 'set_icon', given: Fields): Fields {
  return Object.fromEntries(
    Object.entries(given).map(([side, value]) => {
      // Compared with null because 0 is a valid length, which a test for truth would refuse.
      const length = parsePx(value);
      if (length !== null) return [side, length];
      throw new CanvasError('INVALID_INPUT', `${name}.${side} takes pixels, such as 20.`);
    }),
  );
}

/** A larger box alone would leave the drawing in it as small as it was. */
function sizeOfIcon(style: Record<string, unknown>): Fields {
  // Only lengths that parsePx reads as other than 0 are moved. A width of "50%", 0 or null stays
  // in the style.
  const sizes = Object.entries(style).filter(([field, value]) => /^(?:width|height)$/.test(field) && parsePx(value));
  for (const [field] of sizes) delete style[field];
  return Object.fromEntries(sizes);
}

const SCREEN_PLACE = { x: 'move', y: 'move', width: 'resize', height: 'resize' } as const;
/**
 * Matches beginnings, so "marginTop" and "extraCss.margin-top" are both caught.
 */
const NOT_OF_SCREENS = /^(?:extraCss\.)?(?:position|right|bottom|left|top|inset|margin)/;

/**
 * A screen lies on its page: what CSS says of place and size means its own, and takes its content
 * nowhere. What was set of them before can still be removed.
 */
function placeOfScreen(style: Record<string, unknown>): { move?: Fields; resize?: Fields } {
  const place: { move: Record<string, unknown>; resize: Record<string, unknown> } = { move: {}, resize: {} };
  // Object.entries makes its list before the loop starts, so deleting from style inside it skips
  // nothing.
  for (const [field, value] of Object.entries(style)) {
    // Null means removal. It stays in the style even for width or margin, so that an earlier value
    // can be cleared.
    if (value === null) continue;
    if (field in SCREEN_PLACE) {
      place[SCREEN_PLACE[field as keyof typeof SCREEN_PLACE]][field] = value;
      delete style[field];
    } else if (NOT_OF_SCREENS.test(field)) {
      const name = field.replace('extraCss.', '');
      throw new CanvasError(
        'INVALID_INPUT',
        `"${name}" would push the content out of this screen. Use move {x, y} and resize {width, height}.`,
      );
    }
  }
  return place;
}

function checkLayout(layout: unknown): void {
  const unknown = Object.keys(isRecord(layout) ? layout : {}).filter((name) => {
    const key = camelCase(name);
    // Turns "rowGap" into "row-gap" for the second lookup; a name passes if either spelling is
    // known.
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
  // Undefined means that the operation wasn't asked for. An empty object is returned as one, so
  // reorder {} still sends a reorder with the default index.
  if (!isRecord(given)) return undefined;
  const known: readonly string[] = OPERATIONS[name];
  // Keys are converted before the check, so the error names them in camel case and not as the
  // agent wrote them.
  const entries = Object.entries(given).map(([key, value]): [string, unknown] => [camelCase(key), value]);
  const unknown = entries.filter(([key]) => !known.includes(key)).map(([key]) => key);
  if (unknown.length === 0) return Object.fromEntries(entries);
  throw new CanvasError('INVALID_INPUT', `Unknown ${name} fields: ${unknown.join(', ')}. Use ${known.join(', ')}.`);
}

function notEmpty<Name extends string>(name: Name, fields: Fields): Partial<Record<Name, Fields>> {
  return Object.keys(fields).length > 0 ? ({ [name]: fields } as Record<Name, Fields>) : {};
}
