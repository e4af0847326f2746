import { resolve } from 'node:path';
import { ensureFontsCss } from '@varnok/canvas-core/fonts-and-icons/font-loader';
import { ensureCanvasIcons } from '@varnok/canvas-core/fonts-and-icons/icon-loader';
import { CanvasMcpServer, type CanvasServerOptions } from '@varnok/canvas-core/mcp/canvas-server';
import type { CanvasCommands } from '../ipc/canvas-channels';
import type { CodeCall } from '../shared/code-requests';
import { createUserCommands } from './user-commands';
import { readSelection } from './user-input';

/** The canvases as the window and the Code host use them. */
export interface DesktopCanvas extends CanvasCommands {
  /** Gives the Code host the folder's canvas endpoint, once for each folder and host process. */
  attachProject(directory: string, call: CodeCall<'canvas.attach'>): Promise<void>;
  /** Ends the canvas calls that an agent's session still has open. */
  interrupt(directory: string, sessionID: string): void;
  /** The Code host is gone: folders are attached anew. */
  resetAttachments(): void;
  /** Ends agents' calls, saves what isn't saved yet, and gives the hidden pages back. */
  close(): Promise<void>;
}

export interface DesktopCanvasOptions
  extends Pick<
    CanvasServerOptions,
    | 'runtime'
    | 'onUpdated'
    | 'onPresence'
    | 'onReview'
    | 'onVariantBatch'
    | 'onWriteSettled'
    | 'onSuggestions'
    | 'onPreferencesChanged'
  > {
  /** The resources of the application, with its fonts and icons. */
  repoRoot: string;
  /** One text for each folder, to compare by. */
  key: (folder: string) => string;
  /** The project that a worktree belongs to, whose canvases it shares; any other folder itself. */
  projectOf: (folder: string) => string;
}

export function createDesktopCanvas({ key, projectOf, ...options }: DesktopCanvasOptions): DesktopCanvas {
  const { repoRoot } = options;
  const server = new CanvasMcpServer(options);
  const attached = new Map<string, Promise<void>>();
  const at = (folder: string) => resolve(projectOf(folder));

  async function attach(directory: string, call: CodeCall<'canvas.attach'>): Promise<void> {
    const { url, token } = await server.registerProject(at(directory));
    await call('canvas.attach', { directory, url, token });
  }

  return {
    ...createUserCommands(server, at),
    list: (folder) => server.store.list(at(folder)),
    preferences: (folder) => server.store.memory(at(folder)),
    changePreference: (folder, change) => server.changePreference(at(folder), change),
    create: (folder, name, activeStyle) => server.createCanvas(at(folder), name, { activeStyle }),
    async openSession(folder, canvasId) {
      const engine = await server.getEngine(at(folder), canvasId);
      const { canUndo, canRedo } = engine;
      const review = server.getReview(engine);
      const batch = server.getVariants(engine)?.snapshot();
      return { doc: engine.snapshot(), canUndo, canRedo, review, batch };
    },
    async controlVariants(folder, canvasId, batchId, action, target) {
      const variants = server.getVariants(await server.getEngine(at(folder), canvasId));
      if (!variants) throw new Error('Variant batch unavailable');
      if (action === 'stop') variants.stop(batchId);
      else await variants.retry(batchId, target);
    },
    async retryReview(folder, canvasId, revision) {
      await server.retryReview(await server.getEngine(at(folder), canvasId), revision);
    },
    captureReference: (folder, canvasId, ids) => server.captureReference(at(folder), canvasId, ids),
    setSelection: (folder, state) => server.announcements.setSelection(at(folder), readSelection(state)),
    getSuggestions: (folder, canvasId) => server.announcements.suggestions(at(folder), canvasId),
    ensureFonts: (folder, families) => ensureFontsCss(families, { projectDir: at(folder), repoRoot }),
    async ensureIcons(icons) {
      const { svgInnerMap, warnings } = await ensureCanvasIcons(icons, { repoRoot });
      return { svgInnerMap, warnings };
    },
    async attachProject(folder, call) {
      const directory = resolve(folder);
      const folderKey = key(directory);
      const attaching = attached.get(folderKey) ?? attach(directory, call);
      attached.set(folderKey, attaching);
      try {
        await attaching;
      } catch (error) {
        if (attached.get(folderKey) === attaching) attached.delete(folderKey);
        throw error;
      }
    },
    interrupt: (folder, session) => server.cancelSession(at(folder), session),
    resetAttachments: () => attached.clear(),
    async close() {
      attached.clear();
      await server.close();
      await options.runtime?.close();
    },
  };
}
