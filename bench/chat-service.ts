import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { createDocumentReader } from '@varnok/common/document-reader';
import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import { type Database, openDatabase } from '@varnok/service/database';
import { pdfText } from '@varnok/service/files/pdf-text';
import { openService } from '@varnok/service/service';
import { APP_ORIGIN, startApplication } from '../tests/support/application';
import { chatsOf } from '../tests/support/chats';
import { startService } from '../tests/support/service';
import { medianRatio, percentile } from './measure';

const programs = fileURLToPath(new URL('../dist/programs', import.meta.url));
const ROUNDS = 9;

function addChat(database: Database, account: string, messages: number, text: string): string {
  const id = randomUUID();
  const row = { id, account, title: 'A chat', title_state: 'done', temporary: 0, expires_at: null, selection: null };
  database.insert('conversations', { ...row, updated_at: Date.now(), listed: 1 });
  let parent: string | null = null;
  for (let place = 0; place < messages; place++) {
    const role: ChatMessage['role'] = place % 2 ? 'assistant' : 'user';
    const record: ChatMessage = {
      id: randomUUID(),
      role,
      parent_id: parent,
      state: 'completed',
      text,
      attachments: [],
      sources: [],
    };
    database.insert('messages', { id: record.id, conversation: id, pending: 0, record: JSON.stringify(record) });
    parent = record.id;
  }
  return id;
}

/** How many times longer the service takes to open with 10,000 chats than with none. */
export async function measureChatStart(): Promise<number> {
  const base = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const folders = [join(base, 'new'), join(base, 'used')];
  const open = async (folder: string) => {
    const begun = performance.now();
    const service = await openService({ folder, origin: 'http://127.0.0.1:9', programs });
    const time = performance.now() - begun;
    service.close();
    return time;
  };
  for (const folder of folders) await open(folder);
  const database = openDatabase(join(base, 'used', 'chats.db'));
  database.together(() => {
    for (let count = 0; count < 10_000; count++)
      addChat(database, `a${count % 3}`, 20, 'A sentence or two of an answer.');
  });
  database.close();
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    for (const place of [0, 1] as const) times[place].push(await open(folders[place] ?? ''));
  }
  await rm(base, { recursive: true, force: true });
  return medianRatio(times[1], times[0]);
}

const WORDS = 150;
/** The clock that this program and the page share. */
const now = () => performance.timeOrigin + performance.now();
const WORD_MS = 25;

/**
 * From a word leaving the model server until the application shows it, in a chat of 300 messages, and how
 * long a plain request of its page takes to read that whole chat and show a word of it. Milliseconds, 95 of 100.
 */
export async function measureChatWords(): Promise<{ chat: number; plain: number }> {
  const sentAt: number[] = [];
  const server = createServer(async (request, response) => {
    if (request.url === '/v1/models') return response.end('{"data":[{"id":"m","context_length":1000000}]}');
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    for (let count = 0; count < WORDS; count++) {
      sentAt[count] = now();
      response.write(`data: {"choices":[{"delta":{"content":"w${count} "}}]}\n\n`);
      await wait(WORD_MS);
    }
    response.end('data: [DONE]\n\n');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  const origin = `http://127.0.0.1:${typeof address === 'object' && address?.port}`;
  process.env.VARNOK_MODEL_URL = origin;
  const service = await startService();
  const application = await startApplication({ service });
  const { create, read } = chatsOf(service);
  try {
    // The first chat shows the account's id, under which the long one is put.
    await create();
    const { user } = await read('GET /api/auth/get-session');
    const database = openDatabase(`${service.folder}/chats.db`);
    const chat = addChat(database, user.id, 300, 'word '.repeat(400));
    database.close();
    const { page } = application;
    await page.goto(`${APP_ORIGIN}/chat?c=${chat}`);
    await page.locator('.turn .answer').last().waitFor();
    await page.getByRole('textbox', { name: 'Message', exact: true }).click();
    await page.keyboard.type('Go');
    const plain = await page.evaluate(readAndShow, `/api/chat/conversations/${chat}`);
    await page.evaluate(sendAndWatch, WORDS);
    // Whoever drives the page is told each event too, which would take longer than to show it.
    await page.context().browser()?.close();
    while (sentAt.length < WORDS) await wait(100);
    const watched = await application.connectAgain();
    const shown = await watched.evaluate(() => Reflect.get(window, 'wordsShown') as Promise<number[]>);
    const own = shown.map((time, word) => time - (sentAt[word] ?? 0));
    return { chat: percentile(own, 0.95), plain: percentile(plain, 0.95) };
  } finally {
    delete process.env.VARNOK_MODEL_URL;
    await application.close();
    await service.close();
    server.close();
    server.closeAllConnections();
  }
}

/** Runs in the page: sends its message in a second, then notes when each word of the answer is there to be painted. */
function sendAndWatch(count: number): void {
  const wordsShown = new Promise<number[]>((resolve) => {
    const times: number[] = [];
    const look = () => {
      const text = [...document.querySelectorAll('.turn .answer')].at(-1)?.textContent ?? '';
      const last = Number(/w(\d+)\s*$/.exec(text)?.[1] ?? -1);
      while (times.length <= last) times.push(performance.timeOrigin + performance.now());
      if (times.length < count) requestAnimationFrame(look);
      else resolve(times);
    };
    look();
  });
  Object.assign(window, { wordsShown });
  setTimeout(() => document.querySelector<HTMLElement>('[aria-label="Send"]')?.click(), 1000);
}

/** Runs in the page: milliseconds of each plain request for a chat, until one of its words is there to be painted. */
async function readAndShow(address: string): Promise<number[]> {
  const line = document.body.appendChild(document.createElement('p'));
  const times: number[] = [];
  for (let round = 0; round < 40; round++) {
    const from = performance.now();
    const { messages } = await (await fetch(address)).json();
    line.textContent = `${round} ${messages.at(-1).text.slice(0, 20)}`;
    await new Promise(requestAnimationFrame);
    times.push(performance.now() - from);
  }
  line.remove();
  return times;
}

const PAGES = 300;

/**
 * The words of a long PDF: how many times longer they take than the library alone, and the longest time
 * that nothing else goes on meanwhile, of all.
 */
export async function measureDocument(): Promise<{ ratio: number; standstill: number }> {
  const reader = createDocumentReader(programs);
  const file = longPdf();
  // The first time starts the thread. Here it loads the library, with what that lacks in Node.js 20.
  await Promise.all([reader.read('pdf', file), pdfText(new Uint8Array(file))]);
  let standstill = 0;
  let last = performance.now();
  const timer = setInterval(() => {
    standstill = Math.max(standstill, performance.now() - last);
    last = performance.now();
  }, 1);
  const begun = performance.now();
  await reader.read('pdf', file);
  const time = performance.now() - begun;
  clearInterval(timer);
  reader.close();
  const alone = performance.now();
  await readAlone(file);
  return { ratio: time / (performance.now() - alone), standstill: standstill / time };
}

async function readAlone(file: Buffer): Promise<void> {
  const { getDocument, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  const task = getDocument({ data: new Uint8Array(file), verbosity: VerbosityLevel.ERRORS });
  const pages = await task.promise;
  for (let number = 1; number <= pages.numPages; number++) await (await pages.getPage(number)).getTextContent();
  await task.destroy();
}

function longPdf(): Buffer {
  const line = '0 -14 Td (The quick brown fox jumps over the lazy dog, again and again.) Tj ';
  const page = `BT /F1 9 Tf 20 780 Td ${line.repeat(50)}ET`;
  const first = 4;
  const ids = Array.from({ length: PAGES }, (_, index) => first + index);
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${PAGES} /Kids [${ids.map((id) => `${id} 0 R`).join(' ')}] >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    ...ids.map(
      (id) =>
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${id + PAGES} 0 R /Resources << /Font << /F1 3 0 R >> >> >>`,
    ),
    ...ids.map(() => `<< /Length ${page.length} >> stream\n${page}\nendstream`),
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join('');
  return Buffer.from(`%PDF-1.4\n${body}trailer << /Root 1 0 R >>\n%%EOF`);
}
