/** What the interface takes of the canvas core; nothing here may reach a Node module. */
export { type CanvasReference, canvasUri, canvasUriSource, parseCanvasUri } from './document/canvas-uri';
export type * from './document/types';
