/*
 * Shows the canvas's frames and layers as a tree that can be selected, folded, renamed and
 * rearranged. Mouse, key and drag events are handled once on the surrounding list, which finds the
 * row concerned through its data-tree-id attribute. Selection, hover and the layer being renamed
 * live in the canvas store, folding and the current row come from the tree hook, and a running
 * drag is local state. Changes to layers go through the canvas as edits, and the rows are then
 * drawn from the new state.
 */
import { useNewest } from '@varnok/shell/lib/newest';
import { contextMenuHandler } from '@varnok/shell/menu/menu-store';
import { type DragEvent, type KeyboardEvent, type MouseEvent, useMemo, useState } from 'react';
import { type Canvas, useCanvas, useCanvasState } from '../state/canvas-state';
import { contextMenuItems } from '../state/context-menu';
import { LayerRow, type RowActions } from './layer-row';
import { ROW_HEIGHT } from './row-window';
import { type DropPlacement, dropPatches, dropPlacement } from './tree-drop';
import { childrenOf, type TreeEntry } from './tree-order';
import { useTreeRows } from './use-tree-rows';
import './layer-tree.css';

/**
 * Labels the drag's data. The handlers here find the dragged row through their own state and don't
 * read this data back.
 */
const DRAG_TYPE = 'application/x-varnok-layer';

/** All frames and layers, the frontmost first. Only rows in view are drawn. */
export function LayerTree() {
  const canvas = useCanvas();
  const { store } = canvas;
  const selection = useCanvasState((state) => state.selection);
  const renameId = useCanvasState((state) => state.renameId);
  const selected = useMemo(() => new Set(selection), [selection]);
  const tree = useTreeRows();
  const { entries, rows, folded, currentRow, focusRow, list, rowOf } = tree;
  const drag = useRowDrag(canvas, entries);
  const newest = useNewest(tree);
  // Reaching the tree through newest() keeps it out of the dependencies, so the actions stay the
  // same object when the tree changes and memoised rows needn't redraw.
  const actions = useMemo(
    (): RowActions => ({
      fold: (id, isFolded) => newest().fold(id, isFolded),
      change: (id, change) => canvas.applyEdits([{ layerId: id, ...change }]),
      // The edit comes first, then the field is closed, then the row is focused. After a blur the
      // focus has already gone elsewhere, so it isn't pulled back.
      rename: (id, name, isByKey) => {
        if (name) canvas.applyEdits([{ layerId: id, rename: name }]);
        store.setState({ renameId: undefined });
        if (isByKey) newest().focusRow(id);
      },
    }),
    [canvas, store, newest],
  );

  const select = (id: string, event: MouseEvent | KeyboardEvent) =>
    canvas.toggleSelection(id, event.shiftKey || event.ctrlKey || event.metaKey);
  // Clicks on a row's buttons or its rename field don't select. A click made by the keyboard has a
  // detail of 0 and leaves the focus in the tree.
  const click = (event: MouseEvent) => {
    const id = rowIdAt(event);
    if (id === undefined || isOnControl(event)) return;
    select(id, event);
    // A pointer goes on to the stage, whose keys then work at once.
    if (event.detail > 0) canvas.live.focusStage();
  };
  const startRenaming = (entry: TreeEntry | undefined) => {
    if (entry && !entry.locked) store.setState({ renameId: entry.id });
  };
  const openRowMenu = contextMenuHandler((event) => {
    const id = rowIdAt(event);
    if (id === undefined || id === renameId) return null;
    // A row outside the selection becomes the selection; a row within it leaves the others
    // selected, so the menu opens with all of them still chosen.
    if (!selection.includes(id)) canvas.select([id]);
    return { label: 'Layer', items: contextMenuItems(canvas, id) };
  });
  const pressKey = (event: KeyboardEvent) => {
    const { target, key } = event;
    const entry = entries.get(rowIdAt(event) ?? '');
    if (!entry || !(target instanceof HTMLElement)) return;
    // Only the row element itself carries the id, so a target without it is a button or the rename
    // field inside the row.
    if (!target.dataset.treeId) {
      // They press the row's own buttons.
      if (key === 'Enter' || key === ' ') event.stopPropagation();
      return;
    }
    const isPress = key === 'Enter' || key === ' ';
    // Other chords are the canvas's, or the workspace's.
    if (event.altKey || ((event.ctrlKey || event.metaKey) && !isPress)) return;
    const row = rowOf(entry.id);
    // Left on an open parent folds it, and a second Left goes to its own parent. Right on a folded
    // one opens it, and a second Right goes to the next row, which is its first child.
    const hasChildren = childrenOf(entry).length > 0;
    const isFolded = folded.has(entry.id);
    if (key === 'F2') startRenaming(entry);
    else if (isPress) select(entry.id, event);
    else if (key === 'ArrowLeft' && hasChildren && !isFolded) actions.fold(entry.id, true);
    else if (key === 'ArrowLeft') focusRow(entry.parent?.id);
    else if (key === 'ArrowRight' && hasChildren && isFolded) actions.fold(entry.id, false);
    else if (key === 'ArrowRight') focusRow(hasChildren ? rows[row + 1]?.id : undefined);
    else if (key === 'ArrowUp') focusRow(rows[row - 1]?.id);
    else if (key === 'ArrowDown') focusRow(rows[row + 1]?.id);
    else return;
    // Reached by the keys handled above, even when there is no row to move to, so an arrow at
    // either end doesn't scroll the list or reach the canvas.
    event.preventDefault();
    event.stopPropagation();
  };

  if (rows.length === 0) return <p className="cv-panel-scroll cv-tree-empty">No layers yet.</p>;
  // These rows stay drawn when scrolled out of view: the current one holds the tab stop, the
  // dragged one has to receive the end of its drag, and the renamed one holds the text being
  // typed. A row of -1 stands for none and is dropped.
  const kept = [currentRow, rowOf(drag.draggedId), rowOf(renameId)].filter((row) => row >= 0);
  return (
    <div
      ref={list.ref}
      className="cv-panel-scroll cv-layer-tree"
      role="tree"
      aria-label="Layers tree"
      aria-multiselectable="true"
      tabIndex={-1}
      onClick={click}
      onDoubleClick={(event) => !isOnControl(event) && startRenaming(entries.get(rowIdAt(event) ?? ''))}
      onContextMenu={openRowMenu}
      onKeyDown={pressKey}
      onFocus={(event) => tree.noteFocus(rowIdAt(event))}
      onPointerOver={(event) => store.setState({ hoverId: rowIdAt(event) })}
      onPointerLeave={() => store.setState({ hoverId: undefined })}
      {...drag.listeners}
    >
      <div className="cv-tree-rows" role="presentation" style={{ height: rows.length * ROW_HEIGHT }}>
        {list.shown(kept).map((row) => {
          const entry = rows[row];
          return (
            entry && (
              <LayerRow
                key={entry.id}
                entry={entry}
                row={row}
                isSelected={selected.has(entry.id)}
                isFolded={folded.has(entry.id)}
                isCurrent={row === currentRow}
                isRenamed={entry.id === renameId}
                drop={drag.drop?.target.id === entry.id ? drag.drop.placement : undefined}
                actions={actions}
              />
            )
          );
        })}
      </div>
    </div>
  );
}

const rowAt = ({ target }: { target: EventTarget }) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-tree-id]') : null;
const rowIdAt = (event: { target: EventTarget }) => rowAt(event)?.dataset.treeId;
const isOnControl = ({ target }: MouseEvent) => target instanceof Element && target.closest('button, input') !== null;

/** Dragging rows of this tree; other things that are dragged over it are none of its business. */
function useRowDrag(canvas: Canvas, entries: ReadonlyMap<string, TreeEntry>) {
  // Kept as state, not just in the event, because the tree has to know which row to keep drawn
  // during the drag.
  const [draggedId, setDraggedId] = useState<string>();
  const [drop, setDrop] = useState<DropPlacement>();
  // Looked up again on each draw, so if the layer disappears during the drag this becomes
  // undefined and a drop does nothing.
  const dragged = entries.get(draggedId ?? '');
  const placementAt = (event: DragEvent): DropPlacement | undefined => {
    const row = rowAt(event);
    const target = entries.get(row?.dataset.treeId ?? '');
    if (!dragged || !row || !target) return undefined;
    const { top, height } = row.getBoundingClientRect();
    // Passes how far down the row the pointer is, as a fraction: 18 pixels into a row of 24 gives
    // 0.75.
    return dropPlacement(dragged, target, (event.clientY - top) / height);
  };
  const end = () => {
    setDraggedId(undefined);
    setDrop(undefined);
  };
  return {
    draggedId,
    drop,
    listeners: {
      onDragStart: (event: DragEvent) => {
        const id = rowIdAt(event);
        if (id === undefined) return;
        event.dataTransfer.setData(DRAG_TYPE, id);
        event.dataTransfer.effectAllowed = 'move';
        canvas.store.setState({ hoverId: undefined });
        setDraggedId(id);
      },
      onDragOver: (event: DragEvent) => {
        const next = placementAt(event);
        if (next) {
          // The browser allows a drop only where this default is prevented, so rows without a
          // valid placement refuse it.
          event.preventDefault();
          event.dataTransfer.dropEffect = 'move';
        }
        // This event repeats even while the pointer rests, so the state is set only when the
        // target or the placement differs.
        if (next?.target.id !== drop?.target.id || next?.placement !== drop?.placement) setDrop(next);
      },
      onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
        // Moving between rows also fires this event. The mark is cleared only when the pointer
        // goes to something outside the list.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDrop(undefined);
      },
      onDrop: (event: DragEvent) => {
        // Worked out before the drag is ended. The state set by end() shows up in the next draw,
        // so dragged still holds the layer below.
        const placement = placementAt(event);
        end();
        if (!dragged || !placement) return;
        event.preventDefault();
        const patches = dropPatches(canvas, dragged, placement, event.ctrlKey || event.metaKey);
        // A drop that changes nothing leaves the selection alone too.
        if (patches.length === 0) return;
        canvas.applyEdits(patches);
        canvas.select([dragged.id]);
      },
      onDragEnd: end,
    },
  };
}
