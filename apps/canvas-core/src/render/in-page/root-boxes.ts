import type { Box } from '../../document/types';

/** Where the loose layers of a page are drawn, by their ids. */
export default function rootBoxes(): Record<string, Box> {
  const boxes: Record<string, Box> = {};
  for (const layer of document.querySelectorAll('body > [data-capture-root] > [data-layer-id]')) {
    const { x, y, width, height } = layer.getBoundingClientRect();
    boxes[layer.getAttribute('data-layer-id') ?? ''] = { x, y, width, height };
  }
  return boxes;
}
