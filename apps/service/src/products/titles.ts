import type { ServerModels } from '@varnok/common/server-models';
import { withTimeLimit } from '@varnok/common/time-limit';
import { GUIDE } from '@varnok/desktop/shared/built-in-guide';
import { buildThread } from '@varnok/desktop/shared/chat-thread';
import type { Database } from '../database';
import type { ChatRecords } from './chat-records';

const LIMIT_MS = 10_000;
const MOST_WORDS = 6;
const MOST_LETTERS = 60;
const MOST_ASKED = 2000;

const ASK =
  'Give this conversation a title of at most six words, in the language of the message, without quotation marks ' +
  'and without a full stop. Answer with the title alone.';

export interface Titles {
  /** Writes the title of a conversation that waits for one. */
  finish(conversation: string): void;
  close(): void;
}

/** Titles come after the first answer: a model server on this computer does one thing at a time. */
export function createTitles(database: Database, records: ChatRecords, models: ServerModels): Titles {
  const ending = new AbortController();
  const running = new Set<string>();
  // The first words stand there already.
  database.run(`update conversations set title_state = 'done' where title_state = 'running'`);

  async function write(id: string): Promise<void> {
    const [asked, answer] = buildThread(records.messages(id));
    if (!asked) return;
    const title = asked.text.trim() && (await writeTitle(models, answer?.model, asked.text, ending.signal));
    // The user may have chosen one meanwhile.
    if (ending.signal.aborted || records.find(id)?.title_state !== 'running') return;
    records.change(id, { title_state: 'done', ...(title ? { title } : {}) });
  }

  return {
    finish(id) {
      if (running.has(id) || records.find(id)?.title_state !== 'running') return;
      running.add(id);
      void write(id)
        .catch((error: unknown) => console.error(error))
        .finally(() => running.delete(id));
    },
    close: () => ending.abort(),
  };
}

/** A title for a conversation that begins so; of the first words where the model gives none in time. */
export async function writeTitle(
  { reply }: ServerModels,
  model: string | undefined,
  asked: string,
  signal: AbortSignal,
): Promise<string> {
  const limited = withTimeLimit(signal, LIMIT_MS);
  let title = '';
  try {
    if (!model || model === GUIDE.id) return firstWords(asked);
    const content = `${ASK}\n\n<message>\n${asked.slice(0, MOST_ASKED)}\n</message>`;
    for await (const piece of reply({ model, vision: false, messages: [{ role: 'user', content }] }, limited)) {
      if (piece.type === 'text') title += piece.text;
      // It has begun to answer the message itself.
      if (title.length > 200) break;
    }
  } catch {
    // The first words do better than half a title.
    title = '';
  }
  const [line = ''] = title.trim().split('\n');
  const plain = line.replace(/^[\s"“”'‘’«»*#]+|[\s"“”'‘’«»*#.]+$/g, '');
  return title.length <= 200 && plain ? firstWords(plain) : firstWords(asked);
}

/** An emoji may be many characters, of which a part means something else. */
const letters = new Intl.Segmenter('en', { granularity: 'grapheme' });

export function firstWords(text: string): string {
  const words = text.trim().split(/\s+/);
  const title = words.slice(0, MOST_WORDS).join(' ');
  // Some languages write without spaces.
  const start = Array.from(letters.segment(title.slice(0, MOST_ASKED)), ({ segment }) => segment);
  const cut = start.slice(0, MOST_LETTERS).join('');
  return cut.length < title.length || words.length > MOST_WORDS ? `${cut}…` : cut;
}

/** What is made from words is named after them, as every system takes it; the extension comes behind. */
export function fileTitle(words: string, otherwise: string): string {
  const plain = words.replace(/[\p{Cc}<>:"/\\|?*]+/gu, ' ').replace(/^[\s.…]+/, '');
  return firstWords(plain).replace(/[\s.,;…]+$/, '') || otherwise;
}

/** The same for one of many that are made from similar words: their ends tell them apart, or else a number. */
export function ownFileTitle(words: string, otherwise: string, taken: ReadonlySet<string>): string {
  const all = words.trim().split(/\s+/);
  const parts = all.length > MOST_WORDS ? [all.slice(0, 3), all.slice(-3)] : [all];
  const title = parts.map((part) => fileTitle(part.join(' '), otherwise)).join(' … ');
  let own = title;
  for (let number = 2; taken.has(own); number++) own = `${title} ${number}`;
  return own;
}
