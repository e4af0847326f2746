import type { CanvasErrorCode } from '../document/canvas-error';

export interface TextPart {
  readonly type: 'text';
  readonly text: string;
}
export interface ImagePart {
  readonly type: 'image';
  readonly mimeType: 'image/png';
  /** Base64. */
  readonly data: string;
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

export function okJson(data: Readonly<Record<string, unknown>>, pngs: readonly string[] = []): CanvasToolResult {
  const images = pngs.map((data): ImagePart => ({ type: 'image', mimeType: 'image/png', data }));
  return { content: [{ type: 'text', text: JSON.stringify(data) }, ...images] };
}

export function errJson(
  error: CanvasErrorCode,
  message: string,
  details?: CanvasToolError['details'],
): CanvasToolResult {
  const refusal: CanvasToolError = { error, message, details };
  return { content: [{ type: 'text', text: JSON.stringify(refusal) }], isError: true };
}
