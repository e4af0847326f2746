/** The tools in the order in which agents are told of them. */
export const CANVAS_TOOL_NAMES = [
  'canvas_list',
  'canvas_preference',
  'canvas_team',
  'canvas_context',
  'canvas_get_tree',
  'canvas_create_frame',
  'canvas_create_layer',
  'canvas_write_sections',
  'canvas_sketches',
  'canvas_variants',
  'canvas_edit_layers',
  'canvas_duplicate_frame',
  'canvas_delete_layers',
  'canvas_references',
  'canvas_capture',
  'canvas_suggest_improvements',
] as const;
/**
 * Follows the list above, which needs its "as const" for this: without it the type would be any
 * string.
 */
export type CanvasToolName = (typeof CANVAS_TOOL_NAMES)[number];

export function isCanvasTool(name: unknown): name is CanvasToolName {
  // Compares with some because includes on this typed list wouldn't accept an unknown value. Case
  // counts, and what isn't a string gives false.
  return CANVAS_TOOL_NAMES.some((known) => known === name);
}

export type Schema = Readonly<Record<string, unknown>>;

/** What agents are told of a tool. Every word of it goes out with each of their requests. */
export interface ToolText {
  readonly description: string;
  readonly inputSchema: Schema;
}

/** Schemas guide agents; each tool reads its arguments itself. */
export function objectSchema(properties: Readonly<Record<string, Schema>>, required: readonly string[] = []): Schema {
  // The names in required are plain strings, so the compiler doesn't notice one that is missing
  // from properties.
  return { type: 'object', properties, required, additionalProperties: false };
}

/**
 * Without a description the key is left out altogether, not set to undefined.
 */
const described = (type: string, description?: string): Schema => ({ type, ...(description && { description }) });
export const text = (description?: string) => described('string', description);
export const number = (description?: string) => described('number', description);
export const flag = (description?: string) => described('boolean', description);
/** An object with any keys. */
export const anyObject = (description?: string) => described('object', description);
export const choice = (values: readonly string[], description?: string): Schema => ({
  type: 'string',
  enum: values,
  ...(description && { description }),
});
/**
 * An empty list fits, which canvas_context relies on: there, layer_ids of [] means that nothing
 * was selected. Use someOf where at least one item is needed.
 */
export const listOf = (items: Schema, description?: string): Schema => ({
  type: 'array',
  items,
  ...(description && { description }),
});
/** With at least one item. */
export const someOf = (items: Schema): Schema => ({ type: 'array', minItems: 1, items });
export const size: Schema = { type: 'number', minimum: 1 };
export const shortText = (minLength: number, maxLength: number): Schema => ({ type: 'string', minLength, maxLength });

/**
 * Counts from 0, so a revision of 0 is valid and must not be taken for a missing one.
 */
export const revision: Schema = { type: 'integer', minimum: 0 };
export const requestId = shortText(1, 128);
export const canvasName = text('Name, if a new canvas is created.');

export const sizingSchema = choice(
  ['content', 'authored'],
  'Page components only. content: buttons, chips and badges grow with their label. authored: keep your dimensions.',
);

/**
 * css may be left out; a design needs its name, direction and html.
 */
export const variantDesign = objectSchema(
  {
    name: text(),
    direction: text(),
    html: text('One editable root. Keep the requested facts.'),
    css: text(),
  },
  ['name', 'direction', 'html'],
);
