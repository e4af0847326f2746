/*
 * Turns the plain things of the benchmark into a canvas document with one page. Things inside a
 * frame become that frame's children, and loose ones become layers of the page itself; both go
 * through `layerOf`, which differs only in how it places them.
 */
import type { CanvasDocument, LayerNode } from '@varnok/canvas-core/interface';
import { canvasThings, type Thing } from './canvas-things';

function layerOf({ id, x, y, width, height, color, text }: Thing, isFree: boolean): LayerNode {
  // Inside a frame a layer needs absolute positioning for its x and y to count from the frame; a
  // free layer goes without it.
  const style = { x, y, width: `${width}px`, height: `${height}px`, ...(!isFree && { position: 'absolute' }) };
  if (!text) return { id, name: id, kind: 'shape', shape: 'rect', style: { ...style, fill: color, radius: '4px' } };
  // The line height equals the 28 px height of a thing, so one line of text fills its box.
  const typography = { fontFamily: 'Manrope', fontSize: 14, lineHeight: '28px', color };
  return { id, name: id, kind: 'text', tag: 'p', content: text, style: { ...style, margin: '0' }, typography };
}

/** The things as frames and layers. */
export function benchDocument(): CanvasDocument {
  const { frames, loose } = canvasThings();
  return {
    schema: 1,
    id: 'cnv_bench',
    name: 'Things',
    revision: 1,
    createdAt: '',
    updatedAt: '',
    tokens: { colors: {}, fonts: {}, spacing: {}, radii: {}, shadows: {} },
    pages: [
      {
        id: 'pg_1',
        name: 'Page',
        frames: frames.map(({ things, color, ...frame }) => ({
          ...frame,
          name: frame.id,
          background: color,
          revision: 0,
          children: things.map((one) => layerOf(one, false)),
        })),
        layers: loose.map((one) => layerOf(one, true)),
      },
    ],
  };
}
