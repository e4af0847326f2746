import { CanvasError } from '../document/canvas-error';
import { isRecord } from '../document/fields';
import type { FrameChanges } from '../engine/section-writes';
import type { WriteMeta } from '../engine/write-guards';

/** What a write of sections may change of its frame, as the schema that agents are sent. */
export const frameFields = {
  name: { type: 'string' },
  width: { type: 'number', minimum: 1 },
  height: { type: 'number', minimum: 1 },
  background: { type: 'string' },
  direction: { type: 'string', maxLength: 500 },
} as const;

/** Both forms of `frame_revision_scope`. The descriptions are also the words of a refusal. */
export const scopeSchemas = {
  write: {
    type: 'boolean',
    description: "Use true with frame_id and that frame's revision. Omit for document revision.",
  },
  target: {
    type: 'string',
    minLength: 1,
    description: 'Frame ID whose revision is supplied. Omit for document revision.',
  },
} as const;

export function readFrameChanges(raw: unknown, frameId: string | null): FrameChanges | undefined {
  if (raw === undefined) return undefined;
  if (!frameId || !isRecord(raw)) {
    throw new CanvasError(
      'INVALID_INPUT',
      'frame changes require frame_id and a frame object. For a new frame call canvas_create_frame first.',
    );
  }
  for (const [key, value] of Object.entries(raw)) {
    if (fitsFrameField(key, value)) continue;
    throw new CanvasError('INVALID_INPUT', `Invalid frame.${key}. Use ${Object.keys(frameFields).join(', ')}.`);
  }
  return raw;
}

function fitsFrameField(key: string, value: unknown): boolean {
  if (!Object.hasOwn(frameFields, key)) return false;
  const field: { type: string; minimum?: number; maxLength?: number } = frameFields[key as keyof typeof frameFields];
  if (typeof value === 'number') return field.type === 'number' && Number.isFinite(value) && value >= 1;
  return typeof value === 'string' && field.type === 'string' && value.length <= (field.maxLength ?? Infinity);
}

/**
 * The frame whose revision a write is checked against. `frame` is the frame
 * that the write goes to, null for the page; tools without such a frame leave it out.
 */
export function readScope(
  kind: keyof typeof scopeSchemas,
  raw: unknown,
  frame?: string | null,
): Pick<WriteMeta, 'frameRevisionScope'> {
  if (raw === undefined || (kind === 'write' && raw === false)) return {};
  const { type, description } = scopeSchemas[kind];
  const scope = typeof raw === 'string' ? raw.trim() : frame;
  if (typeof raw !== type || !scope || (frame !== undefined && scope !== frame)) {
    throw new CanvasError('INVALID_INPUT', description);
  }
  return { frameRevisionScope: scope };
}

/** Arguments of two writes that are checked against a frame's revision, for guides. */
export function variantExamples(frame_id: string, base_revision: number) {
  return {
    write: { frame_id, base_revision, frame_revision_scope: true, frame: { direction: 'Editorial' } },
    edit: { base_revision, frame_revision_scope: frame_id },
  };
}
