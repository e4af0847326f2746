import { createDocumentReader } from '@varnok/common/document-reader';
import { openDatabase } from '../database';
import { fileRoutes } from '../files/conversation-files';
import { createConversions } from '../files/conversions';
import { createDocumentTexts } from '../files/document-text';
import { createFileRecords } from '../files/file-records';
import { openStoredFiles } from '../files/stored-files';
import { uploadRoutes } from '../files/uploads';
import type { SignedInRoutes } from '../http/answer';
import { createWatchers } from '../http/event-stream';
import { type Engines, enginesOfSettings } from '../results/engines';
import type { Store } from '../store';
import type { Usage } from '../usage';
import { createAnswers } from './answers';
import { createChatRecords } from './chat-records';
import { conversationRoutes } from './conversations';
import { createRuns } from './create-runs';
import { createSessions } from './create-sessions';
import { createEndings, type Endings } from './endings';
import { createProducer } from './produce-answer';
import { createRemoveChat } from './remove-chat';
import { sendingRoutes } from './sending';
import { createTemporaryChats } from './temporary-chats';
import { createTitles } from './titles';

const DAY_MS = 24 * 3_600_000;

export interface ProductOptions {
  store: Store;
  usage: Usage;
  programs: string;
  engines?: Partial<Engines>;
  temporaryForMs?: number;
  now: () => number;
}

export interface Products {
  routes: SignedInRoutes;
  engines: Engines;
  endings: Endings;
  /** Removes all that an account has here. */
  forget(account: string): Promise<void>;
  close(): void;
}

/** Chat and Create, on one database and one folder of files. */
export async function openProducts(options: ProductOptions): Promise<Products> {
  const { store, usage, programs, temporaryForMs: lifeMs = DAY_MS, now } = options;
  const database = openDatabase(store.path('chats.db'));
  const stored = await openStoredFiles(store.path('files'));
  const files = createFileRecords(database, stored, now);
  const reader = createDocumentReader(programs);
  const texts = createDocumentTexts(stored, reader);
  const conversions = createConversions(database, stored);
  const readText = async (html: Buffer) => (await reader.read('html', html)).text;
  const engines: Engines = { ...enginesOfSettings(readText), ...options.engines };

  const watchers = createWatchers();
  const records = createChatRecords(database, watchers, now);
  const endings = createEndings(database, now);
  const titles = createTitles(database, records, engines.models);
  const produce = createProducer(records, usage, { files, texts, engines });
  const answers = createAnswers({ database, records, produce, settled: titles.finish });
  const remove = createRemoveChat(database, records, files, answers);
  const temporary = createTemporaryChats({ database, records, remove, endings, lifeMs, now });
  const runs = createRuns(database, files, engines, usage);
  const sessions = createSessions({ database, files, runs, endings, lifeMs, now });
  void files.sweep().catch((error: unknown) => console.error(error));

  return {
    engines,
    endings,
    routes: {
      ...conversationRoutes({ database, records, watchers, answers, temporary, remove }),
      ...sendingRoutes({ database, records, files, answers, renew: temporary.renew, now }),
      ...temporary.routes,
      ...sessions.routes,
      ...uploadRoutes(database, files, texts, endings),
      ...fileRoutes(files, conversions),
    },
    async forget(account) {
      const chats = database.all<{ id: string; account: string }>(
        'select id, account from conversations where account = ?',
        account,
      );
      await Promise.all(chats.map((chat) => remove(chat)));
      await sessions.forget(account);
      database.run('delete from ended where account = ?', account);
      await files.drop('account', account, account)();
    },
    close() {
      answers.close();
      runs.close();
      titles.close();
      endings.close();
      reader.close();
      conversions.close();
      database.close();
    },
  };
}
