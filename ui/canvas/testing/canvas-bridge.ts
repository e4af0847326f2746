/*
 * Puts a working engine behind the stubbed canvas bridge, so that edits in a view under test
 * really happen. Commands that go through `run` are recorded, wait while the shell is busy, write
 * to the engine, and answer with their data, the undo state, the revision and the document. When
 * such a write moves the revision, the update event is raised too, as it is after an agent's
 * write.
 */
import { type CanvasDocument, CanvasSessionEngine, type WriteMeta } from '@varnok/canvas-core/interface';
import { bridge, raise } from '@varnok/shell/testing/stub-bridge';

/** The shell's side of one canvas, with the engine that the shell has too. Documents cross as copies, as they do there. */
export function canvasBridge(doc: CanvasDocument) {
  const engine = new CanvasSessionEngine(doc);
  const shell = {
    engine,
    /** Names of the commands in their order. */
    calls: [] as string[],
    /** Until it ends, commands wait: the shell is busy. */
    busy: Promise.resolve() as Promise<void>,
    selection: undefined as unknown,
    doc: () => structuredClone(engine.snapshot()),
    /** Somebody else writes. */
    agent(write: (engine: CanvasSessionEngine, meta: WriteMeta) => void) {
      // Goes round `run`: nothing is added to `calls`, a busy shell does not hold it up, and the
      // update is raised even if nothing changed.
      write(engine, { actor: 'agent', agentId: 'agent-1' });
      announce('agent');
    },
  };
  const history = () => ({ canUndo: engine.canUndo, canRedo: engine.canRedo });
  const announce = (actor: 'user' | 'agent') =>
    raise(bridge.canvas.onUpdated, {
      ...history(),
      projectDir: '/shop',
      canvasId: doc.id,
      revision: engine.revision,
      changedIds: [],
      actor,
      doc: shell.doc(),
    });
  const run = async <Data extends object>(name: string, write: () => Data) => {
    // Recorded before the wait, so a test can see that a command was sent while the shell is still
    // busy.
    shell.calls.push(name);
    await shell.busy;
    const before = engine.revision;
    const data = write();
    // Raised before the answer is returned. A write that throws raises nothing and rejects the
    // command.
    if (engine.revision !== before) announce('user');
    return { ...data, ...history(), revision: engine.revision, doc: shell.doc() };
  };
  const meta = (baseRevision?: number): WriteMeta => ({ actor: 'user', baseRevision });

  // The folder and canvas id are ignored: commands reach this engine whatever they name, and a
  // later call of `canvasBridge` replaces them.
  Object.assign(bridge.canvas, {
    openSession: () => run('open', () => ({})),
    open: async () => shell.doc(),
    createFrame: (_f, _id, input, base) => run('createFrame', () => engine.createFrame(input, meta(base)).data),
    createLayer: (_f, _id, input, base) => run('createLayer', () => engine.createLayer(input, meta(base)).data),
    editLayers: (_f, _id, patches, base) =>
      run('editLayers', () => ({ changedIds: [...engine.editLayers(patches, meta(base)).changedIds] })),
    deleteLayers: (_f, _id, ids, base) =>
      run('deleteLayers', () => ({ deletedIds: [...engine.deleteLayers(ids, meta(base)).data.deletedIds] })),
    duplicateLayers: (_f, _id, ids, offset, base, drops) =>
      run('duplicateLayers', () => ({
        createdIds: [...engine.duplicateLayers({ ids, offset, drops }, meta(base)).data.createdIds],
      })),
    pasteLayers: (_f, _id, items, base) =>
      run('pasteLayers', () => ({ createdIds: [...engine.pasteLayers({ items }, meta(base)).data.createdIds] })),
    groupLayers: (_f, _id, ids, name, base, bounds) =>
      run('groupLayers', () => engine.groupLayers({ ids, name, bounds }, meta(base)).data),
    ungroupLayer: (_f, _id, layerId, base) =>
      run('ungroupLayer', () => ({ childIds: [...engine.ungroupLayer({ layerId }, meta(base)).data.childIds] })),
    convertIconToPath: (_f, _id, input, base) =>
      run('convertIconToPath', () => engine.convertIconToPath(input, meta(base)).data),
    undo: () => run('undo', () => ({ changed: engine.undo() })),
    redo: () => run('redo', () => ({ changed: engine.redo() })),
    // Neither recorded nor held up by `busy`; only the last selection is kept.
    setSelection: async (_f, state) => {
      shell.selection = state;
    },
    ensureFonts: async () => ({ css: '', results: [], warnings: [] }),
    ensureIcons: async () => ({ svgInnerMap: {}, warnings: [] }),
  } satisfies Partial<typeof bridge.canvas>);
  return shell;
}
