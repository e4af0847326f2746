import { findItemInDoc, getPageItems, isFrameLocation } from '@varnok/canvas-core/interface';
import { shortcut } from '@varnok/desktop/shared/shortcuts';
import { desktop } from '@varnok/shell/bridge';
import { openLayer } from '../gestures/gestures';
import { parentSelectionTarget } from '../stage/click-targets';
import type { Canvas, CanvasTool } from '../state/canvas-state';
import { isLayerHidden, isLayerLocked } from '../state/tree-queries';
import { nudge } from './nudge';
import { followTyping } from './typing-on';

const TOOL_KEYS: Readonly<Record<string, CanvasTool>> = {
  v: 'select',
  h: 'hand',
  f: 'frame',
  r: 'rect',
  o: 'ellipse',
  l: 'line',
  t: 'text',
};

/** Keys that a focused control needs for itself. */
const CONTROL_KEYS = new Set([' ', 'Enter']);
const CONTROLS = 'button, a[href], summary, [role="button"], [role="tab"], [role^="menuitem"], [role="treeitem"]';

/** Listens to the keys while the view is in front. Answers what ends it. */
export function followKeys(canvas: Canvas): () => void {
  const { store, live } = canvas;
  const letGo = () => store.setState({ spaceHeld: false, altHeld: false });
  const down = (event: KeyboardEvent) => {
    if (!press(canvas, event)) return;
    event.preventDefault();
    live.takeFreeKeys();
  };
  const up = ({ code, key }: KeyboardEvent) => {
    if (code === 'Space') store.setState({ spaceHeld: false });
    if (key === 'Alt') store.setState({ altHeld: false });
  };
  // A button that was clicked would keep Space and Enter for itself, and Space moves the view.
  const giveBack = ({ detail, target }: MouseEvent) => {
    const button = detail > 0 && target instanceof Element ? target.closest('button') : null;
    const isOurs = live.stage?.closest('.cv-root')?.contains(button);
    // Dialogs and open menus have keys of their own.
    const isNeeded = button?.matches('[role="dialog"] *, [aria-expanded="true"]');
    if (button && isOurs && !isNeeded && button === document.activeElement) live.focusStage();
  };
  const stop = new AbortController();
  const { signal } = stop;
  followTyping(canvas, signal);
  window.addEventListener('click', giveBack, { signal });
  window.addEventListener('keydown', down, { signal });
  window.addEventListener('keyup', up, { signal });
  window.addEventListener('blur', letGo, { signal });
  return () => {
    stop.abort();
    letGo();
  };
}

/** An open list has the focus in one of its options. */
const CHOICES = 'select, option, input[type="color"]';

/** Whether the keys belong to what is typed in. A list of choices has no use for chords. */
function isEditable(element: Element | undefined, command: boolean): boolean {
  if (!element || (command && element.matches(CHOICES))) return false;
  return (
    (element instanceof HTMLElement && element.isContentEditable) || element.matches('input, textarea, select, option')
  );
}

/** Whether the key's own effect is to be left out; for what the shell has to do first, until that is done. */
type Effect = boolean | Promise<void>;

/** They act on what is selected. */
const SELECTION_KEYS = /^(arrow.+|delete|backspace|enter|\[|\])$/;
const SELECTION_CHORDS = /^[acdghlvxyz[\]]$/;

/** Does what a key asks for, after what was asked of the shell before it. Answers whether its own effect is to be left out. */
function press(canvas: Canvas, event: KeyboardEvent): boolean {
  const { store, live, answers } = canvas;
  const command = event.ctrlKey || event.metaKey;
  const [target] = event.composedPath();
  const element = target instanceof Element ? target : undefined;
  if (event.defaultPrevented || event.isComposing || isEditable(element, command)) return false;
  if (store.getState().pathTargetId !== undefined || document.querySelector('dialog[open], [aria-modal="true"]')) {
    return false;
  }

  const { activeElement, body } = document;
  const isInside = Boolean(live.stage?.closest('.cv-root')?.contains(activeElement));
  // A conversation over the canvas hides what the keys would change, and Escape closes it.
  const isBehind = document.querySelector('[data-canvas-chat-open]') !== null;
  if (isBehind && (!isInside || event.key === 'Escape')) return false;
  const isOurs = !activeElement || activeElement === body || isInside;
  // Elsewhere a key belongs to what has the focus.
  if (!command && !isOurs) return false;
  if (!command && CONTROL_KEYS.has(event.key) && element?.matches(CONTROLS)) return false;
  if (event.key === 'Alt') store.setState({ altHeld: true });
  if (event.code === 'Space') {
    store.setState({ spaceHeld: true, hoverId: undefined });
    return true;
  }
  const key = event.key.toLowerCase();
  const isClipboardKey = command && !event.shiftKey && ['c', 'x', 'a'].includes(key);
  if (isClipboardKey && (!isOurs || document.getSelection()?.toString().trim())) return false;
  const act = () => (command ? pressCommand(canvas, event, isOurs) : pressPlain(canvas, event));
  const awaited = answers.awaitedFor(store.getState().selection);
  if (!awaited || !(command ? SELECTION_CHORDS : SELECTION_KEYS).test(key)) return Boolean(act());
  answers.follow(
    awaited.then(async () => {
      await act();
    }),
  );
  return true;
}

function pressCommand(canvas: Canvas, event: KeyboardEvent, isOurs: boolean): Effect {
  const { store, live, props } = canvas;
  const { doc, selection, clipboard } = store.getState();
  const key = event.key.toLowerCase();
  const { shiftKey: shift } = event;
  const [first] = selection;

  if (doc && key === 'l' && !shift) {
    canvas.addSelectionToComposer();
    return props().onAddToComposer !== undefined;
  }
  if (doc && first !== undefined && shift && (key === 'l' || key === 'h')) {
    const isFree = key === 'l' ? isLayerLocked : isLayerHidden;
    const turnsOn = selection.some((id) => !isFree(doc, id));
    const change = key === 'l' ? { locked: turnsOn } : { visible: !turnsOn };
    canvas.applyEdits(selection.map((layerId) => ({ layerId, ...change })));
    return true;
  }
  if (key === 'z' || (key === 'y' && !shift)) {
    void (key === 'z' && !shift ? canvas.undoEdit() : canvas.redoEdit());
    return true;
  }
  if (first !== undefined) {
    if (key === 'c' && !shift) {
      canvas.copyItems();
      return true;
    }
    if (key === 'x' && !shift) {
      if (!doc || selection.some((id) => isLayerLocked(doc, id))) return true;
      canvas.copyItems();
      canvas.deleteItems(selection);
      return true;
    }
    if (key === 'd' && !shift) return canvas.duplicateItems(selection);
    if (key === 'g' && !shift) return canvas.groupItems(selection);
    if (key === 'g' && selection.length === 1) return canvas.ungroupItem(first);
  }
  if (key === 'v' && !shift && clipboard.length > 0 && isOurs) return canvas.pasteItems();
  if (key === 'a' && !shift && doc) {
    const [page] = doc.pages;
    const ids = page ? getPageItems(page).map(({ id }) => id) : [];
    canvas.select(ids.filter((id) => !isLayerLocked(doc, id) && !isLayerHidden(doc, id)));
    return true;
  }
  const zoom = { zoomIn: 1.2, zoomOut: 1 / 1.2, resetZoom: 1 / live.current.zoom }[
    shortcut(event, desktop.platform === 'darwin') as string
  ];
  if (zoom !== undefined) {
    canvas.zoomBy(zoom);
    return true;
  }
  return reorder(canvas, event, true);
}

function reorder(canvas: Canvas, { code, key }: KeyboardEvent, toEnd: boolean): boolean {
  const isUp = code === 'BracketRight' || key === ']';
  const isDown = code === 'BracketLeft' || key === '[';
  if ((!isUp && !isDown) || canvas.store.getState().selection.length !== 1) return false;
  canvas.reorderItem(isUp ? (toEnd ? 'front' : 'forward') : toEnd ? 'back' : 'backward');
  return true;
}

function pressPlain(canvas: Canvas, event: KeyboardEvent): boolean {
  const { store } = canvas;
  const { doc, selection } = store.getState();
  const { key, code, shiftKey: shift, altKey: alt } = event;
  const [first] = selection;
  if (reorder(canvas, event, false)) return true;
  if (doc && shift && (code === 'Digit1' || key === '1')) {
    canvas.fitView();
    return true;
  }
  if (doc && shift && (code === 'Digit2' || key === '2')) {
    canvas.fitView(selection.length > 0 ? selection : undefined);
    return true;
  }
  if ((key === 'Delete' || key === 'Backspace') && first !== undefined) {
    canvas.deleteItems(selection);
    return true;
  }
  if (alt) return false;
  if (key.startsWith('Arrow') && first !== undefined) {
    canvas.applyEdits(nudge(canvas, key, shift));
    return true;
  }
  const tool = TOOL_KEYS[key.toLowerCase()];
  if (tool) {
    canvas.selectTool(tool);
    return false;
  }
  if (key === 'Enter' && doc && first !== undefined && selection.length === 1) {
    return shift ? selectParent(canvas, first) : enter(canvas, first);
  }
  if (key === 'Escape') leave(canvas);
  return false;
}

function selectParent(canvas: Canvas, id: string): boolean {
  const { doc } = canvas.store.getState();
  const parent = doc && parentSelectionTarget(doc, id);
  if (parent === undefined) return false;
  canvas.select([parent]);
  return true;
}

/** Into a text, or to the first thing that a container holds. */
function enter(canvas: Canvas, id: string): boolean {
  const { doc } = canvas.store.getState();
  const item = doc && findItemInDoc(doc, id);
  if (!doc || !item) return false;
  if (openLayer(canvas, id)) return true;
  const container = isFrameLocation(item) ? item.frame : item.layer.kind === 'frame' ? item.layer : undefined;
  const child = container?.children.find((one) => !isLayerLocked(doc, one.id) && !isLayerHidden(doc, one.id));
  if (!child) return false;
  canvas.select([child.id]);
  return true;
}

/** Escape puts the tool away first, then climbs out of what is selected. */
function leave(canvas: Canvas) {
  const { doc, tool, lockedTool, shapesOpen, statusOpen, selection } = canvas.store.getState();
  if (statusOpen) return canvas.store.setState({ statusOpen: false });
  const [first] = selection;
  if (tool !== 'select' || lockedTool || shapesOpen) return canvas.selectTool('select');
  const parent = doc && first !== undefined && selection.length === 1 ? parentSelectionTarget(doc, first) : undefined;
  canvas.select(parent === undefined ? [] : [parent]);
}
