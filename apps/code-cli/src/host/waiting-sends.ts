import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { saveJson } from '@varnok/common/atomic-file';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { ModelChoice, QueuedSend } from '@varnok/desktop/shared/code-records';
import type { UserMessage } from '@varnok/desktop/shared/session-records';
import { messageOf } from '@varnok/desktop/shared/values';
import { deliver } from '../sessions/sending';
import type { Session } from '../sessions/session';
import type { CodeHost } from './code-host';
import { mustBeFolder } from './folders';

/** Messages that wait until no other task uses their folder. They survive a restart. */
export interface WaitingSends {
  list(): QueuedSend[];
  add(session: Session, message: UserMessage, choice: ModelChoice): Promise<void>;
  retry(id: string): Promise<void>;
  cancel(id: string): Promise<void>;
  /** What waits for a session, but for a message that is on its way. */
  of(session: string): UserMessage[];
  /** A session was deleted or archived: nothing is sent there any more. */
  forget(session: string): Promise<void>;
  /** Sends what can go now; to be called whenever a task has ended. */
  send(): Promise<void>;
}

export interface WaitingSend extends QueuedSend {
  message: UserMessage;
  choice: ModelChoice;
}

const fileIn = (data: string) => join(data, 'waiting-sends.json');

export async function readWaitingSends(data: string): Promise<WaitingSend[]> {
  const stored: unknown = await readFile(fileIn(data), 'utf8')
    .then(JSON.parse)
    .catch(() => []);
  const entries: WaitingSend[] = Array.isArray(stored) ? stored : [];
  // One that was on its way when the host ended may or may not have arrived; `deliver` knows.
  return entries.map((entry) => (entry.state === 'sending' ? { ...entry, state: 'waiting' } : entry));
}

export function createWaitingSends(host: CodeHost, entries: WaitingSend[]): WaitingSends {
  const file = fileIn(host.paths.data);
  const writes = createSerialQueue();

  const list = () => entries.map(({ id, session, text, state, error }) => ({ id, session, text, state, error }));
  const change = (next: WaitingSend[]) => {
    entries = next;
    host.emit('conversationQueue', list());
    return writes.run(file, () => saveJson(file, entries));
  };
  const update = (id: string, state: Pick<WaitingSend, 'state' | 'error'>) =>
    change(entries.map((entry) => (entry.id === id ? { ...entry, ...state } : entry)));

  const sendOne = async (entry: WaitingSend) => {
    const sending = update(entry.id, { state: 'sending', error: undefined });
    try {
      const session = await host.sessions.open(entry.session);
      await mustBeFolder(session.directory);
      // Found as "sending" after the next start, it is tried again.
      if (host.work.left) return;
      await deliver(host, session, entry.message, entry.choice);
      await sending;
      await change(entries.filter(({ id }) => id !== entry.id));
    } catch (error) {
      await update(entry.id, { state: 'failed', error: messageOf(error) });
    }
  };

  const waiting: WaitingSends = {
    list,
    async add(session, message, choice) {
      if (!entries.some(({ id }) => id === message.id)) {
        const entry = { id: message.id, session: session.id, text: message.text, state: 'waiting', message, choice };
        await change([...entries, entry]).catch(async (error: unknown) => {
          // Told as not sent, so it must not be sent later.
          await waiting.cancel(message.id).catch(() => {});
          throw error;
        });
      }
      await waiting.send();
    },
    async retry(id) {
      await update(id, { state: 'waiting', error: undefined });
      await waiting.send();
    },
    cancel: (id) => change(entries.filter((entry) => entry.id !== id || entry.state === 'sending')),
    of: (session) =>
      entries.flatMap((entry) => (entry.session === session && entry.state !== 'sending' ? [entry.message] : [])),
    async forget(session) {
      if (entries.some((entry) => entry.session === session)) {
        await change(entries.filter((entry) => entry.session !== session));
      }
    },
    // One run after another: a message that is delivered makes its folder busy for the next.
    send: () =>
      writes.run('send', async () => {
        for (const { id } of entries) {
          const entry = entries.find((each) => each.id === id && each.state === 'waiting');
          const directory = entry && host.sessions.summary(entry.session)?.directory;
          if (entry && (directory === undefined || !host.folders.isBusy(directory))) await sendOne(entry);
        }
      }),
  };
  return waiting;
}
