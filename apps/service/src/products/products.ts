import type { DocumentReader } from '@varnok/common/document-reader';
import type { Database } from '../database';
import { fileRoutes } from '../files/conversation-files';
import { createConversions } from '../files/conversions';
import { createDocumentTexts } from '../files/document-text';
import { createFileRecords } from '../files/file-records';
import { openStoredFiles } from '../files/stored-files';
import { uploadRoutes } from '../files/uploads';
import type { SignedInRoutes } from '../http/answer';
import { createWatchers } from '../http/event-stream';
import type { Engines } from '../results/engines';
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
  reader: DocumentReader;
  engines: Engines;
  temporaryForMs?: number;
  now: () => number;
}

export interface Products {
  routes: SignedInRoutes;
  endings: Pick<Endings, 'named'>;
  /** Removes all that an account has here. */
  forget(account: string): Promise<void>;
  /** Removes files that nobody needs any more. */
  sweep(): Promise<void>;
  close(): void;
}

/** Chat and Create, on one database, which is closed also when this fails, and one folder of files. */
export async function createProducts(database: Database, options: ProductOptions): Promise<Products> {
  const parts: { close(): void }[] = [database];
  const closing = <T extends { close(): void }>(part: T): T => {
    parts.push(part);
    return part;
  };
  const close = () => {
    for (const part of parts.splice(0).reverse()) part.close();
  };
  try {
    return { ...(await wire(database, options, closing)), close };
  } catch (error) {
    close();
    throw error;
  }
}

async function wire(
  database: Database,
  options: ProductOptions,
  closing: <T extends { close(): void }>(part: T) => T,
): Promise<Omit<Products, 'close'>> {
  const { store, usage, reader, engines, temporaryForMs: lifeMs = DAY_MS, now } = options;
  const stored = await openStoredFiles(store.path('files'));
  const files = createFileRecords(database, stored, now);
  const texts = createDocumentTexts(stored, reader);
  const conversions = closing(createConversions(database, stored));

  const watchers = createWatchers();
  const records = createChatRecords(database, watchers, now);
  const endings = closing(createEndings(database, now));
  const titles = closing(createTitles(database, records, engines.models));
  const produce = createProducer(records, usage, { files, texts, engines });
  const answers = closing(createAnswers({ database, records, produce, settled: titles.finish }));
  const remove = createRemoveChat(database, records, files, answers);
  const temporary = createTemporaryChats({ database, records, remove, endings, lifeMs, now });
  const runs = closing(createRuns(database, files, engines, usage));
  const sessions = createSessions({ database, files, runs, endings, lifeMs, now });

  return {
    endings,
    sweep: files.sweep,
    routes: {
      ...conversationRoutes({ database, records, watchers, answers, temporary, remove }),
      ...sendingRoutes({ database, records, files, answers, renew: temporary.renew, now }),
      ...temporary.routes,
      ...sessions.routes,
      ...uploadRoutes(files, texts, endings),
      ...fileRoutes(files, conversions),
    },
    async forget(account) {
      const chats = database.all<{ id: string; account: string }>(
        'select id, account from conversations where account = ?',
        account,
      );
      await Promise.all(chats.map((chat) => remove(chat)));
      await sessions.forget(account);
      const removeBytes = database.erase(() => {
        database.run('delete from ended where account = ?', account);
        return files.drop('account', account, account);
      });
      await removeBytes();
    },
  };
}
