import { CanvasError } from '../../document/canvas-error';
import type { Fields } from '../../document/fields';
import type { CanvasFrame, LayerNode } from '../../document/types';

/** What only layers of one kind can do, and what they hold. */
const KINDS = { set_text: ['text', 'text'], set_icon: ['icon', 'icon'], replace_path: ['path', 'path'] } as const;

const MOST_NAMED = 3;

/** A change that would do nothing is refused, with the layer that it was meant for. */
export function checkOperations(item: LayerNode | CanvasFrame, raw: Fields): void {
  const itemKind = 'kind' in item ? item.kind : 'frame';
  for (const [operation, [kind, holding]] of Object.entries(KINDS)) {
    if (raw[operation] === undefined || itemKind === kind) continue;
    const inside = 'children' in item ? item.children.flatMap((child) => layersOf(child, kind)) : [];
    const ids = inside.slice(0, MOST_NAMED).map(({ id }) => id);
    const more = inside.length > MOST_NAMED ? ` and ${inside.length - MOST_NAMED} more` : '';
    throw new CanvasError(
      'INVALID_INPUT',
      ids.length > 0
        ? `"${item.name}" holds its ${holding} in ${ids.join(', ')}${more}; use ${operation} there.`
        : `"${item.name}" is of the kind ${itemKind} and holds no ${holding}, so ${operation} does nothing there.`,
    );
  }
}

function layersOf(layer: LayerNode, kind: LayerNode['kind']): LayerNode[] {
  if (layer.kind === kind) return [layer];
  return layer.kind === 'frame' ? layer.children.flatMap((child) => layersOf(child, kind)) : [];
}
