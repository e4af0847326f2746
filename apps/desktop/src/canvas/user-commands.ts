import type { CanvasSessionEngine, WriteMeta, WriteResult } from '@varnok/canvas-core/interface';
import type { CanvasMcpServer } from '@varnok/canvas-core/mcp/canvas-server';
import type { CanvasCommands } from '../ipc/canvas-channels';
import type { CanvasAnswer } from '../shared/canvas-records';
import {
  readBounds,
  readCopyItems,
  readDrops,
  readFrameInput,
  readIconInput,
  readLayerInput,
  readOffset,
  readPatches,
} from './user-input';

export type UserCommands = Pick<
  CanvasCommands,
  | 'createFrame'
  | 'createLayer'
  | 'editLayers'
  | 'deleteLayers'
  | 'convertIconToPath'
  | 'duplicateFrame'
  | 'pasteLayers'
  | 'duplicateLayers'
  | 'groupLayers'
  | 'ungroupLayer'
  | 'undo'
  | 'redo'
  | 'undoAgentTurn'
>;

/** The user's edits, on the engines that agents work on too. `at` names the project of a folder. */
export function createUserCommands(
  canvases: Pick<CanvasMcpServer, 'getEngine' | 'saveAndNotify'>,
  at: (folder: string) => string,
): UserCommands {
  /** Runs one command of the engine, and saves and announces the canvas when that changed it. */
  async function run<Answer extends object>(
    folder: string,
    canvasId: string,
    command: (engine: CanvasSessionEngine) => { changedIds?: readonly string[]; answer: Answer },
  ): Promise<Answer & CanvasAnswer & { revision: number }> {
    const projectDir = at(folder);
    const engine = await canvases.getEngine(projectDir, canvasId);
    const before = engine.revision;
    const { changedIds = [], answer } = command(engine);
    const { canUndo, canRedo, revision } = engine;
    const doc = engine.snapshot();
    if (revision !== before) await canvases.saveAndNotify(engine, { projectDir, changedIds });
    return { ...answer, doc, revision, canUndo, canRedo };
  }

  function write<Data, Answer extends object>(
    [folder, canvasId]: readonly [string, string],
    baseRevision: number | undefined,
    command: (engine: CanvasSessionEngine, meta: WriteMeta) => WriteResult<Data>,
    answerOf: (data: Data, changedIds: readonly string[]) => Answer,
  ) {
    return run(folder, canvasId, (engine) => {
      const { changedIds, data } = command(engine, { actor: 'user', baseRevision });
      return { changedIds, answer: answerOf(data, changedIds) };
    });
  }

  return {
    createFrame(folder, id, given, revision) {
      const input = readFrameInput(given);
      return write(
        [folder, id],
        revision,
        (engine, meta) => engine.createFrame(input, meta),
        ({ frame }) => ({ frame }),
      );
    },
    createLayer(folder, id, given, revision) {
      const input = readLayerInput(given);
      return write(
        [folder, id],
        revision,
        (engine, meta) => engine.createLayer(input, meta),
        ({ layer, frameId }) => ({ layer, frameId }),
      );
    },
    editLayers(folder, id, given, revision) {
      const patches = readPatches(given);
      return write(
        [folder, id],
        revision,
        (engine, meta) => engine.editLayers(patches, meta),
        (_data, changedIds) => ({ changedIds }),
      );
    },
    deleteLayers: (folder, id, ids, revision) =>
      write(
        [folder, id],
        revision,
        (engine, meta) => engine.deleteLayers(ids, meta),
        ({ deletedIds }) => ({ deletedIds }),
      ),
    convertIconToPath(folder, id, given, revision) {
      const input = readIconInput(given);
      return write(
        [folder, id],
        revision,
        (engine, meta) => engine.convertIconToPath(input, meta),
        ({ layer }) => ({ layer }),
      );
    },
    duplicateFrame: (folder, id, frameId, name) =>
      write(
        [folder, id],
        undefined,
        (engine, meta) => engine.duplicateFrame({ frameId, name }, meta),
        ({ frame }) => ({ frame }),
      ),
    pasteLayers(folder, id, given, revision) {
      const items = readCopyItems(given);
      return write(
        [folder, id],
        revision,
        (engine, meta) => engine.pasteLayers({ items }, meta),
        ({ createdIds }) => ({ createdIds }),
      );
    },
    duplicateLayers(folder, id, ids, givenOffset, revision, givenDrops) {
      const input = { ids, offset: readOffset(givenOffset), drops: readDrops(givenDrops) };
      return write(
        [folder, id],
        revision,
        (engine, meta) => engine.duplicateLayers(input, meta),
        ({ createdIds }) => ({ createdIds }),
      );
    },
    groupLayers(folder, id, ids, name, revision, givenBounds) {
      const input = { ids, name: name || undefined, bounds: readBounds(givenBounds) };
      return write(
        [folder, id],
        revision,
        (engine, meta) => engine.groupLayers(input, meta),
        ({ group }) => ({ group }),
      );
    },
    ungroupLayer: (folder, id, layerId, revision) =>
      write(
        [folder, id],
        revision,
        (engine, meta) => engine.ungroupLayer({ layerId }, meta),
        ({ childIds }) => ({ childIds }),
      ),
    undo: (folder, id) =>
      run(folder, id, (engine) => {
        const isAgents = engine.history().at(-1)?.actor === 'agent';
        return { answer: { changed: engine.undo(), isAgents } };
      }),
    redo: (folder, id) => run(folder, id, (engine) => ({ answer: { changed: engine.redo() } })),
    undoAgentTurn: (folder, id, turnId, agentId) =>
      run(folder, id, (engine) => ({ answer: engine.undoAgentTurn(turnId, agentId) })),
  };
}
