import { invalidInput } from '../design/checked-arguments';
import type { Fields } from '../document/fields';
import type { CanvasCall } from '../mcp/calls';
import type { CanvasMcpServer } from '../mcp/canvas-server';
import type { CanvasToolResult } from './tool-result';

/** One of the tools. It reads its arguments itself; what it throws becomes a refusal that the agent can act on. */
export type CanvasTool = (server: CanvasMcpServer, call: CanvasCall, args: Fields) => Promise<CanvasToolResult>;

/** The id of an existing canvas. */
export function canvasIdOf({ canvas_id }: Fields, missing = 'canvas_id is required.'): string {
  if (typeof canvas_id !== 'string') throw invalidInput(missing);
  return canvas_id;
}
