import { join } from 'node:path';
import { codePaths } from '@varnok/common/code-paths';
import { conversationWorkspaces } from '@varnok/common/conversation-workspaces';
import { modelServer } from '@varnok/common/model-client';
import { createModels, serverSource } from './agent/models';
import { openSavedRules } from './agent/permissions';
import { openScriptedModel } from './agent/scripted-model';
import { recover } from './agent/turn-ends';
import { createWork } from './agent/work';
import { startBackgroundService } from './background-service';
import { forgetOldCopies } from './files/folder-memory';
import { type CodeHost, perHost } from './host/code-host';
import { createConversations } from './host/conversations';
import { createFolders } from './host/folders';
import { openSettings } from './host/settings';
import { createViewEvents, type ViewEventOptions } from './host/view-events';
import { createWaitingSends, readWaitingSends } from './host/waiting-sends';
import { providers } from './providers';
import { finishStepBack } from './sessions/history';
import { openInterrupted, settleCommands } from './sessions/interrupted-commands';
import { tidyAfterKill } from './sessions/place-file';
import { forgetPutAside } from './sessions/put-aside';
import { createSessionStore } from './sessions/session-store';
import { commandsEnded } from './sessions/unsettled';
import { stopAllPrograms, stopOrphans } from './tools/started-programs';

/** Puts the parts of a host together. `end` completes when nothing runs and everything is written. */
export async function openCodeHost(
  options: ViewEventOptions & Pick<CodeHost, 'programs'>,
): Promise<{ host: CodeHost; end: () => Promise<void> }> {
  const paths = codePaths();
  const server = modelServer();
  const scriptFile = process.env.VARNOK_MODEL_SCRIPT;
  // A script is given on purpose, so it goes before a server that is set for good.
  const source = server && !scriptFile ? serverSource(server) : await openScriptedModel(scriptFile);
  const views = createViewEvents(options);
  const [settings, rules, sessions, waiting] = await Promise.all([
    openSettings(paths.config),
    openSavedRules(paths.config),
    createSessionStore({
      root: join(paths.data, 'sessions'),
      changed: views.changed,
      opened(session) {
        recover(session);
        const store = sessions.filesFolder(session.id);
        settleCommands({ session, store, cache: paths.cache });
        finishStepBack(session, store);
        void tidyAfterKill(session);
      },
    }),
    readWaitingSends(paths.data),
    stopOrphans().catch(() => {}),
  ]);
  const interrupted = await openInterrupted(paths.cache, sessions.open);
  // Until then the copies tell what commands changed.
  void Promise.all(interrupted.map(commandsEnded))
    .then(() => forgetOldCopies(paths.cache))
    .catch(() => {});
  void forgetPutAside(paths.data).catch(() => {});
  const ends: (() => void | Promise<void>)[] = [stopAllPrograms];

  // These need the host themselves, so each is made at its first use.
  const folders = perHost(createFolders);
  const conversations = perHost(createConversations);
  const waitingSends = perHost((host) => createWaitingSends(host, waiting));
  const work = perHost((host) =>
    createWork(host, (session) => {
      // Marks and waiting messages; a failure of either is shown by its own part.
      void host.conversations.rested(session).catch(() => {});
      void host.waitingSends.send().catch(() => {});
    }),
  );
  const host: CodeHost = {
    paths,
    programs: options.programs,
    settings,
    rules,
    sessions,
    views,
    providers,
    emit: options.emit,
    waitingBytes: options.waitingBytes,
    workspaces: conversationWorkspaces(paths),
    models: createModels(source, { key: server?.key, preferred: scriptFile ? undefined : server?.model }),
    get folders() {
      return folders(host);
    },
    get conversations() {
      return conversations(host);
    },
    get waitingSends() {
      return waitingSends(host);
    },
    get work() {
      return work(host);
    },
    atEnd: (task) => void ends.push(task),
  };
  // Without it an update asks nobody; that is no reason not to work.
  await startBackgroundService(host).catch((error: Error) => console.error(error.message));
  return {
    host,
    async end() {
      const working = host.work.running();
      host.work.leave();
      await Promise.allSettled(ends.map(async (task) => task()));
      // What they changed by then can be taken back after the next start.
      await Promise.all(working.map(commandsEnded));
      await sessions.settled();
    },
  };
}
