import { findItemInDoc, findLayerInDoc, isFrameLocation } from '@varnok/canvas-core/interface';
import { desktop } from '@varnok/shell/bridge';
import type { MenuItem } from '@varnok/shell/menu/menu-store';
import type { Canvas } from './canvas-state';
import { isLayerHidden, isLayerLocked, isParentLocked } from './tree-queries';

/** What can be done with an item, or with all that is selected when it is one of them. */
export function contextMenuItems(canvas: Canvas, id: string): (MenuItem | 'separator')[] {
  const { store, props } = canvas;
  const { doc, selection, clipboard } = store.getState();
  const item = doc && findItemInDoc(doc, id);
  if (!doc || !item) return [];
  const ids = selection.includes(id) ? selection : [id];
  const isSingle = ids.length === 1;
  const disabled = ids.some((one) => isLayerLocked(doc, one));
  const isSeen = ids.some((one) => !isLayerHidden(doc, one));
  const isLockable = ids.some((one) => !isLayerLocked(doc, one));
  const [first, ...others] = ids.map((one) => findLayerInDoc(doc, one));
  const shareParent =
    first && others.every((other) => other?.frame === first.frame && other?.parent?.layer === first.parent?.layer);
  const edit = (change: { visible?: boolean; locked?: boolean }) =>
    canvas.applyEdits(ids.map((layerId) => ({ layerId, ...change })));
  const kind = isFrameLocation(item) ? undefined : item.layer.kind;

  return [
    ...when(props().onAddToComposer, {
      label: 'Add to composer',
      shortcut: desktop.platform === 'darwin' ? '⌘L' : 'Ctrl+L',
      run: () => canvas.addSelectionToComposer(id),
    }),
    'separator',
    { label: 'Copy', run: () => canvas.copyItems(ids) },
    {
      label: 'Cut',
      disabled,
      run: () => {
        canvas.copyItems(ids);
        canvas.deleteItems(ids);
      },
    },
    { label: 'Paste', disabled: clipboard.length === 0, run: canvas.pasteItems },
    { label: 'Duplicate', disabled, run: () => canvas.duplicateItems(ids) },
    'separator',
    ...when(isSingle, {
      label: 'Rename',
      disabled,
      run: () =>
        store.setState(({ dockTab }) => ({
          renameId: id,
          dockOpen: true,
          dockTab: dockTab === 'style' ? 'layers' : dockTab,
        })),
    }),
    ...when(isSingle, { label: 'Bring to front', disabled, run: () => canvas.reorderItem('front', id) }),
    ...when(isSingle, { label: 'Send to back', disabled, run: () => canvas.reorderItem('back', id) }),
    ...when(isSingle && kind === 'path', {
      label: 'Edit vector path',
      disabled,
      run: () => store.setState({ pathTargetId: id }),
    }),
    ...when(isSingle && kind === 'icon', {
      label: 'Convert icon to path',
      disabled,
      run: () => canvas.convertIconLayer(id),
    }),
    ...when(isSingle && kind === 'frame', { label: 'Ungroup', disabled, run: () => canvas.ungroupItem(id) }),
    ...when(shareParent, { label: 'Group', disabled, run: () => canvas.groupItems(ids) }),
    { label: isSeen ? 'Hide' : 'Show', disabled, run: () => edit({ visible: !isSeen }) },
    {
      label: isLockable ? 'Lock' : 'Unlock',
      disabled: ids.some((one) => isParentLocked(doc, one)),
      run: () => edit({ locked: isLockable }),
    },
    'separator',
    { label: 'Delete', shortcut: 'Del', disabled, run: () => canvas.deleteItems(ids) },
  ];
}

const when = (condition: unknown, entry: MenuItem): MenuItem[] => (condition ? [entry] : []);
