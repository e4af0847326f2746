import {
  type Box,
  type CanvasSessionEngine,
  findItemInDoc,
  findLayerInDoc,
  getPageItems,
  isFrameLocation,
  type LayerPatch,
  type MeasuredBox,
  makeId,
} from '@varnok/canvas-core/interface';
import { desktop, failure } from '@varnok/shell/bridge';
import { lineOf, measureLayer, seenInContainer, tidy } from '../stage/measured-box';
import type { CanvasCommands, CanvasParts, CanvasState } from '../state/canvas-state';
import { createDocumentSync, type DocumentSync } from '../state/document-sync';
import { MOST_RETRIES, type UserWrite } from '../state/edit-queue';
import { isLayerLocked, isParentLocked, nameOf } from '../state/tree-queries';
import { isRevisionConflict } from '../state/user-edits';
import { copiedItems, pastedInto } from './clipboard';
import { createFitView } from './fit-view';
import { iconPath } from './icon-path';
import { createTextCommands } from './text-commands';

/** The document as the shell has it now, and what can be undone there. */
type Answer = Parameters<DocumentSync['take']>[0];
type Commit = (folder: string, canvasId: string, revision: number) => Promise<Answer>;

/** Milliseconds a notice stays. */
const NOTICE_TIME = 4500;

/** Everything that can be done with a canvas, for keys, menus, gestures and panels alike. */
export function createCommands(parts: CanvasParts): CanvasCommands & { readonly sync: DocumentSync } {
  const { store, props, answers } = parts;
  const state = () => store.getState();

  let noticeTimer: number | undefined;
  const showNotice = (text: string) => {
    clearTimeout(noticeTimer);
    store.setState({ notice: text });
    noticeTimer = window.setTimeout(() => store.setState({ notice: undefined }), NOTICE_TIME);
  };

  const { fitView, zoomBy, isWatching } = createFitView(parts);
  const sync = createDocumentSync(parts, { showNotice, fitView, isWatching });

  const isAnyLocked = (ids: readonly string[]) => {
    const { doc } = state();
    return doc !== undefined && ids.some((id) => isLayerLocked(doc, id));
  };
  const select = (ids: readonly string[]) => store.setState({ selection: ids });

  /**
   * For what only the shell can do, since it gives the new ids: after all edits on their way, and again when
   * something else was written first.
   */
  const ask = async <Data extends Answer>(
    request: (...inputs: Parameters<Commit>) => Promise<Data> | undefined,
    retries = 0,
  ): Promise<Data | undefined> => {
    const queue = sync.queue();
    if (!queue) return undefined;
    const { folder, canvasId } = props();
    try {
      await queue.whenIdle();
      const answer = await request(folder, canvasId, queue.confirmed?.revision ?? 0);
      if (!answer || queue !== sync.queue()) return undefined;
      sync.take(answer);
      return answer;
    } catch (error) {
      const isLate = isRevisionConflict(error) && retries < MOST_RETRIES;
      const doc = isLate ? await desktop.canvas.open(folder, canvasId).catch(() => undefined) : undefined;
      if (doc && queue === sync.queue()) {
        sync.take({ doc });
        return ask(request, retries + 1);
      }
      showNotice(failure(error));
      return undefined;
    }
  };

  /** What is selected by such a command is not known before it ends. */
  const selecting =
    <Inputs extends readonly unknown[]>(command: (...inputs: Inputs) => Promise<void>) =>
    (...inputs: Inputs) => {
      const { selection } = state();
      const effect = command(...inputs);
      answers.follow(effect, selection);
      return effect;
    };

  /** For what is seen at once, and saved after all edits on their way. */
  const write = ({ commit, ...change }: Omit<UserWrite, 'commit'> & { readonly commit: Commit }) => {
    const { folder, canvasId } = props();
    sync.queue()?.enqueue({
      ...change,
      commit: async (revision) => {
        const answer = await commit(folder, canvasId, revision);
        sync.noteHistory(answer);
        return answer;
      },
    });
  };

  const sendEdits = (patches: readonly LayerPatch[], removed?: () => void) => {
    const sent = patches.map((patch) => ({ ...patch }));
    write({
      sets: placesSet(sent),
      apply: (engine) => engine.editLayers(sent, { actor: 'user' }),
      commit: (folder, canvasId, revision) => desktop.canvas.editLayers(folder, canvasId, sent, revision),
      removed,
    });
  };

  const applyEdits = (patches: readonly LayerPatch[]) => {
    const { doc } = state();
    if (!doc || patches.length === 0) return;
    const mayChange = ({ layerId, locked }: LayerPatch) =>
      !isLayerLocked(doc, layerId) || (locked === false && !isParentLocked(doc, layerId));
    if (!patches.every(mayChange)) return;
    // An agent may have deleted some of what lies in a dragged group. Where nothing is left, a notice says so.
    const left = patches.filter(({ layerId }) => findItemInDoc(doc, layerId));
    sendEdits(left.length > 0 ? left : patches);
  };

  /** New items have their id from here, so that one can go on with them before the shell has answered. */
  const create = (
    id: string,
    apply: (engine: CanvasSessionEngine) => void,
    commit: Commit,
    tools: Partial<CanvasState>,
  ) => {
    write({
      apply: (engine) => {
        // The shell's own news of it comes before its answer.
        if (!findItemInDoc(engine.snapshot(), id)) apply(engine);
      },
      commit,
      refused: failure,
    });
    store.setState({ selection: [id], ...tools });
  };

  const addLayer: CanvasCommands['addLayer'] = ({ frameId, layer }) => {
    const input = { frameId, layer: { ...layer, id: makeId('lyr') } };
    create(
      input.layer.id,
      (engine) => engine.createLayer(input, { actor: 'user' }),
      (folder, canvasId, revision) => desktop.canvas.createLayer(folder, canvasId, input, revision),
      state().lockedTool ? {} : { tool: 'select' },
    );
  };

  const deleteItems = (ids: readonly string[]) => {
    if (ids.length === 0 || isAnyLocked(ids)) return;
    write({
      apply: (engine) => engine.deleteLayers(ids, { actor: 'user' }),
      commit: (folder, canvasId, revision) => desktop.canvas.deleteLayers(folder, canvasId, ids, revision),
      refused: failure,
    });
  };

  const stepNow = async (direction: 'undo' | 'redo') => {
    const queue = sync.queue();
    await queue?.whenIdle();
    if (!queue || queue !== sync.queue()) return;
    const { folder, canvasId } = props();
    const { canRedo } = state();
    // Nothing to say: the buttons show what is possible.
    const answer = await desktop.canvas[direction](folder, canvasId).catch(() => undefined);
    if (!answer || queue !== sync.queue()) return;
    if (answer.changed) sync.take(answer);
    else sync.noteHistory(answer);
    store.setState({ notice: undefined });
    if ('isAgents' in answer && answer.isAgents) showNotice('Took back an agent’s change. Redo brings it back.');
    if (direction === 'redo' && canRedo && !answer.changed) showNotice('Can’t redo: an agent has changed it since.');
  };

  let lastStep = Promise.resolve();
  /** One after the other, also while the key is held down: only the last answer tells what can be redone. */
  const step = (direction: 'undo' | 'redo') => {
    const next = () => stepNow(direction);
    lastStep = lastStep.then(next, next);
    return lastStep;
  };

  const selectTool: CanvasCommands['selectTool'] = (tool, { lock = false, keepShapesOpen = false } = {}) =>
    store.setState(({ shapesOpen }) => ({
      tool,
      lockedTool: lock ? tool : undefined,
      shapesOpen: keepShapesOpen && shapesOpen,
      hoverId: undefined,
    }));

  const copyItems = (ids: readonly string[] = state().selection) => {
    const clipboard = copiedItems(parts, ids);
    if (clipboard.length > 0) store.setState({ clipboard });
  };

  return {
    sync,
    showNotice,
    fitView,
    zoomBy,
    applyEdits,
    select,
    selectTool,
    copyItems,
    deleteItems,
    undoEdit: () => step('undo'),
    redoEdit: () => step('redo'),

    duplicateItems: selecting(async (ids, offset, drops) => {
      if (ids.length === 0 || isAnyLocked(ids)) return;
      const answer = await ask((folder, canvasId, revision) =>
        desktop.canvas.duplicateLayers(folder, canvasId, ids, offset, revision, drops),
      );
      if (answer?.createdIds.length) select(answer.createdIds);
    }),
    groupItems: selecting(async (ids) => {
      if (ids.length === 0) return;
      const answer = await ask((folder, canvasId, revision) =>
        isAnyLocked(ids)
          ? undefined
          : desktop.canvas.groupLayers(folder, canvasId, ids, undefined, revision, measuredBounds(parts, ids)),
      );
      if (answer) select([answer.group.id]);
    }),
    ungroupItem: selecting(async (id) => {
      const answer = await ask((folder, canvasId, revision) =>
        isAnyLocked([id]) ? undefined : desktop.canvas.ungroupLayer(folder, canvasId, id, revision),
      );
      if (answer?.childIds.length) select(answer.childIds);
    }),
    pasteItems: selecting(async () => {
      const { clipboard, doc, selection } = state();
      if (clipboard.length === 0) return;
      const [id = ''] = selection;
      // Into the screen that one has turned to, by its name or by something in it.
      const chosen = selection.length === 1 && doc ? findItemInDoc(doc, id) : null;
      const frame = chosen?.frame && doc && !isLayerLocked(doc, chosen.frame.id) ? chosen.frame : undefined;
      const pasted = frame
        ? pastedInto(parts, frame, id, clipboard)
        : clipboard.map((copied) => ({ sent: copied.last ?? copied.item, copied }));
      const items = pasted.map(({ sent }) => sent);
      // Before the shell answers: by then something else may have been copied.
      store.setState({ clipboard: pasted.map(({ copied }) => copied) });
      const answer = await ask((folder, canvasId, revision) =>
        desktop.canvas.pasteLayers(folder, canvasId, items, revision),
      );
      if (answer) select(answer.createdIds);
    }),
    convertIconLayer: async (id) => {
      const answer = await ask((folder, canvasId, revision) => {
        const input = iconPath(parts, id);
        return input && desktop.canvas.convertIconToPath(folder, canvasId, input, revision);
      });
      if (answer) store.setState({ selection: [id], pathTargetId: id });
    },
    addFrame: (input) => {
      const frame = { ...input, id: makeId('frm') };
      create(
        frame.id,
        (engine) => engine.createFrame(frame, { actor: 'user' }),
        (folder, canvasId, revision) => desktop.canvas.createFrame(folder, canvasId, frame, revision),
        state().lockedTool === 'frame' ? {} : { tool: 'select', lockedTool: undefined },
      );
    },
    addLayer,
    // Words that were begun before an agent locked their text still go in.
    ...createTextCommands(parts, { addLayer, applyEdits: sendEdits, deleteItems, showNotice }),
    reorderItem: (where, id = state().selection.length === 1 ? state().selection[0] : undefined) => {
      const { doc } = state();
      const item = doc && id !== undefined ? findItemInDoc(doc, id) : null;
      if (!doc || !item || id === undefined || isLayerLocked(doc, id)) return;
      const isOnPage = isFrameLocation(item) || (!item.frame && !item.parent);
      const ids = (isOnPage ? getPageItems(item.page) : item.list).map((sibling) => sibling.id);
      const from = ids.indexOf(id);
      const last = ids.length - 1;
      const index = { front: last, back: 0, forward: Math.min(last, from + 1), backward: Math.max(0, from - 1) }[where];
      if (index !== from) applyEdits([{ layerId: id, reorder: { index } }]);
    },
    toggleSelection: (id, additive) => {
      const { selection } = state();
      if (!additive) select([id]);
      else select(selection.includes(id) ? selection.filter((other) => other !== id) : [...selection, id]);
    },
    addSelectionToComposer: (id) => {
      const { doc, selection } = state();
      const ids = id === undefined || selection.includes(id) ? selection : [id];
      if (ids !== selection) select(ids);
      if (!doc) return;
      const labels = ids.map((one) => nameOf(doc, one));
      props().onAddToComposer?.({ canvasId: doc.id, canvasName: doc.name, ids: [...ids], labels });
    },
    runVariantAction: async (action, frameId) => {
      const { batch } = state();
      const { folder, canvasId } = props();
      if (!batch) return;
      try {
        await desktop.canvas.controlVariants(folder, canvasId, batch.batchId, action, frameId);
      } catch (error) {
        showNotice(failure(error));
      }
    },
  };
}

/** Tells edits apart that only say where things are to be; of two for the same ones the second is enough. */
function placesSet(patches: readonly LayerPatch[]): string | undefined {
  const sets = patches.map(({ layerId, ...change }) => {
    const { move, setStyle, ...others } = change;
    return Object.keys(others).length === 0 && [layerId, Object.keys({ ...move }), Object.keys({ ...setStyle })];
  });
  return sets.every(Boolean) ? JSON.stringify(sets) : undefined;
}

/** Where layers lie in their container; the shell can only estimate it. */
function measuredBounds(parts: CanvasParts, ids: readonly string[]): Record<string, MeasuredBox> {
  const { doc } = parts.store.getState();
  const layers = ids.flatMap((id) => {
    const location = doc && findLayerInDoc(doc, id);
    return (location && measureLayer(parts, location)) ?? [];
  });
  return Object.fromEntries(
    layers.map((one) => {
      const { isLine, hasRoom } = lineOf(one);
      return [one.layer.id, { ...one.box, seen: wholeUnits(seenInContainer(one)), isLine: isLine && !hasRoom }];
    }),
  );
}

/** The smallest such box around another. */
function wholeUnits({ x, y, width, height }: Box): Box {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  return { x: left, y: top, width: Math.ceil(tidy(x + width)) - left, height: Math.ceil(tidy(y + height)) - top };
}
