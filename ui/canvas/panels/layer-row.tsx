/*
 * Draws a single row of the layer tree and turns its buttons and rename field into calls on the
 * actions it is given. The row changes no layer itself: what it shows comes in through its props,
 * and a fold, lock, visibility change or new name goes back out with the layer's id. While a layer
 * is being renamed, a text field replaces the name and the lock and eye buttons, and it reports
 * its end once.
 */
import type { CanvasFrame, LayerNode } from '@varnok/canvas-core/interface';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { type KeyboardEvent, memo, useEffect, useRef } from 'react';
import { childrenOf, isHeld, type TreeEntry } from './tree-order';

/** What a row can do to its layer. */
export interface RowActions {
  /**
   * The flag is the state wanted, not the present one; the row's button passes the opposite of
   * what it shows.
   */
  readonly fold: (id: string, isFolded: boolean) => void;
  readonly change: (id: string, change: { locked?: boolean; visible?: boolean }) => void;
  /** Ends the renaming; without a new name nothing changes. By a key the row has the focus again. */
  readonly rename: (id: string, name: string | undefined, isByKey: boolean) => void;
}

interface LayerRowProps {
  readonly entry: TreeEntry;
  /** Counted from the first row, seen or not. */
  readonly row: number;
  readonly isSelected: boolean;
  readonly isFolded: boolean;
  /** The one row that Tab leads to. */
  readonly isCurrent: boolean;
  readonly isRenamed: boolean;
  readonly drop: 'above' | 'below' | 'inside' | undefined;
  /**
   * Has to stay the same object between draws, or memo redraws the row each time its parent draws.
   */
  readonly actions: RowActions;
}

/** One frame or layer in the tree. */
export const LayerRow = memo(function LayerRow(props: LayerRowProps) {
  const { entry, row, isSelected, isFolded, isCurrent, isRenamed, drop, actions } = props;
  // The index runs against the order on screen, so the position told to screen readers is turned
  // round: with 3 siblings, index 2 is position 1 and index 0 is position 3.
  const { id, node, parent, depth, locked, hidden, index, siblings } = entry;
  const hasChildren = childrenOf(entry).length > 0;
  // A missing flag counts as visible. The eye button goes by this flag of the node itself, while
  // the row's styling goes by the entry's hidden.
  const isHidden = node.visible === false;
  // The lock and eye buttons share this value, so Tab reaches them in the current row and skips
  // those of other rows.
  const tabIndex = isCurrent ? 0 : -1;
  return (
    <div
      className="cv-layer-row"
      role="treeitem"
      aria-label={node.name}
      aria-level={depth + 1}
      aria-setsize={siblings}
      aria-posinset={siblings - index}
      aria-selected={isSelected}
      aria-expanded={hasChildren ? !isFolded : undefined}
      tabIndex={tabIndex}
      draggable={!locked && !isRenamed}
      data-tree-id={id}
      data-selected={isSelected || undefined}
      data-hidden={hidden || undefined}
      data-locked={locked || undefined}
      data-drop={drop}
      style={{ '--depth': depth, '--row-at': row } as React.CSSProperties}
    >
      {hasChildren ? (
        <button
          type="button"
          className="cv-tree-fold"
          aria-label={isFolded ? 'Expand' : 'Collapse'}
          tabIndex={-1}
          onClick={() => actions.fold(id, !isFolded)}
        >
          <Icon name="chevron-right" />
        </button>
      ) : (
        <span className="cv-tree-fold" />
      )}
      <Icon name={layerIcon(node)} />
      {isRenamed ? (
        <NameField name={node.name} onEnd={(name, isByKey) => actions.rename(id, name, isByKey)} />
      ) : (
        <>
          <span className="cv-layer-name cut" data-tooltip={node.name} data-tooltip-overflow="">
            {node.name}
          </span>
          <button
            type="button"
            className="cv-tree-lock"
            aria-label={locked ? 'Unlock' : 'Lock'}
            aria-pressed={locked}
            disabled={Boolean(parent?.locked) || isHeld(node)}
            tabIndex={tabIndex}
            onClick={() => actions.change(id, { locked: !node.locked })}
          >
            <Icon name={locked ? 'lock' : 'lock-open'} />
          </button>
          <button
            type="button"
            className="cv-tree-eye"
            aria-label={isHidden ? 'Show' : 'Hide'}
            disabled={locked}
            tabIndex={tabIndex}
            onClick={() => actions.change(id, { visible: isHidden })}
          >
            <Icon name={isHidden ? 'eye-off' : 'eye'} />
          </button>
        </>
      )}
    </div>
  );
});

function NameField({ name, onEnd }: { name: string; onEnd: (name: string | undefined, isByKey: boolean) => void }) {
  const field = useRef<HTMLInputElement>(null);
  /** Being taken away blurs the field once more. */
  const isDone = useRef(false);
  // Runs once, when the field appears. The name is selected so that typing replaces it, and the
  // list keeps its scroll position.
  useEffect(() => {
    field.current?.focus({ preventScroll: true });
    field.current?.select();
  }, []);
  // Escape, an empty field and an unchanged name all report undefined. With the name "Box", typing
  // " Box " is trimmed to "Box" and changes nothing.
  const end = (keep: boolean, isByKey: boolean) => {
    if (isDone.current) return;
    // Set before reporting, because the report removes the field. After Escape, the blur that
    // follows would otherwise save the text just given up.
    isDone.current = true;
    const text = keep ? field.current?.value.trim() : '';
    onEnd(text && text !== name ? text : undefined, isByKey);
  };
  const pressKey = (event: KeyboardEvent) => {
    // An Enter that confirms a composed character belongs to the input method and must not end the
    // renaming.
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    event.stopPropagation();
    end(event.key === 'Enter', true);
  };
  return (
    <input
      ref={field}
      className="cv-tree-rename"
      aria-label="Layer name"
      defaultValue={name}
      onKeyDown={pressKey}
      onBlur={() => end(true, false)}
    />
  );
}

const SHAPE_ICONS = { rect: 'square', ellipse: 'circle', line: 'slash' } as const satisfies Record<string, IconName>;
const KIND_ICONS = {
  frame: 'folder',
  icon: 'sparkles',
  image: 'image',
  path: 'pen-tool',
  text: 'text-cursor-input',
} as const satisfies Record<string, IconName>;

function layerIcon(node: CanvasFrame | LayerNode): IconName {
  // A node without a kind gets the dashed square; one whose kind is 'frame' gets the folder below.
  if (!('kind' in node)) return 'square-dashed';
  return node.kind === 'shape' ? SHAPE_ICONS[node.shape] : KIND_ICONS[node.kind];
}
