import type { ImagePart } from '../design/visual-references';
import type { CanvasErrorCode } from '../document/canvas-error';

export interface TextPart {
  readonly type: 'text';
  readonly text: string;
}
/** What an agent gets: one text that holds JSON, then the pictures that it speaks of. */
export interface CanvasToolResult {
  readonly content: readonly (TextPart | ImagePart)[];
  readonly isError?: true;
}

/** The JSON of a refusal; the page knows one by its first member. */
export interface CanvasToolError {
  readonly error: CanvasErrorCode;
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
}

export function okJson(data: object, images: readonly ImagePart[] = []): CanvasToolResult {
  return okText(JSON.stringify(data), images);
}

/** For data that is JSON already. */
export function okText(text: string, images: readonly ImagePart[] = []): CanvasToolResult {
  return { content: [{ type: 'text', text }, ...images] };
}

export function errJson(
  error: CanvasErrorCode,
  message: string,
  details?: CanvasToolError['details'],
): CanvasToolResult {
  const refusal: CanvasToolError = { error, message, details };
  return { content: [{ type: 'text', text: JSON.stringify(refusal) }], isError: true };
}
