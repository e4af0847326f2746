import sharp from 'sharp';
import { APP_ORIGIN, startApplication } from '../tests/support/application';
import { chatsOf } from '../tests/support/chats';
import { say, startModelServer, stream } from '../tests/support/model-server';
import { startService } from '../tests/support/service';
import { withBenchPage } from './bench-page';
import { median } from './measure';
import { measurePlainField, measureTyping } from './typing';

interface HistoryFigures {
  /** Rows drawn when one of the conversations was answered. */
  redrawn: number;
  /** Milliseconds of work until that is on screen. */
  answered: number;
  /** Milliseconds of work for one step of the sidebar's edge. */
  width: number;
}

/** The sidebar with so many conversations. */
export async function measureHistory(rows: number): Promise<HistoryFigures> {
  return withBenchPage('chat-history', async (page) => {
    // The page's storage is read before anything else.
    await page.waitForFunction(() => 'measure' in window);
    const { widths, ...figures } = await page.evaluate(
      (count) => (Reflect.get(window, 'measure') as (...values: number[]) => Promise<Measured>)(count, 100),
      rows,
    );
    return { ...figures, width: median(widths) };
  });
}

type Measured = Omit<HistoryFigures, 'width'> & { widths: number[] };

interface ComposerFigures {
  /** Work for a key press with 30,000 characters, by that for one in a plain field at the same time. */
  longDraft: number;
  /** The same in an empty draft while an answer streams. */
  streaming: number;
  /** Until the first page of a large PDF is on its card: the longest time that the page stands still, of all. */
  standstill: number;
}

/** Chat in the whole application. */
export async function measureChatComposer(): Promise<ComposerFigures> {
  const model = await startModelServer();
  Object.assign(process.env, model.env);
  const service = await startService();
  const application = await startApplication({ service });
  try {
    const { page } = application;
    await page.goto(`${APP_ORIGIN}/chat`);
    const editor = page.getByRole('textbox', { name: 'Message' });
    await editor.click();

    // A large file comes to the page sooner from the service than from here.
    const { id } = await chatsOf(service).upload(await scannedPdf(8), { 'x-document-kind': 'pdf' });
    await page.evaluate(dropDocument, id);
    await page.locator('.attached-page canvas').waitFor();
    const standstill = await page.evaluate(() => {
      const { longest, from } = Reflect.get(window, 'pause') as Pause;
      return longest / (performance.now() - from);
    });

    await editor.click();
    await page.keyboard.insertText('A sentence of the contract that somebody has pasted here.\n'.repeat(517));
    const longDraft = (await measureTyping(page, 60)) / (await measurePlainField(page));

    await editor.click();
    await page.keyboard.press('Control+a');
    await page.keyboard.insertText('Tell me everything');
    // More than a slow machine gets to see.
    const words = Array.from({ length: 20_000 }, (_, at) => ({ content: at % 30 ? 'One more word. ' : '\n\n' }));
    model.answers.push(stream(words, 'stop', { pieceMs: 15 }), say('Everything'));
    await editor.press('Enter');
    await page.getByText('One more word.').first().waitFor();
    await editor.click();
    const streaming = (await measureTyping(page, 60)) / (await measurePlainField(page));
    return { longDraft, standstill, streaming };
  } finally {
    await application.close();
    await service.close();
    model.close();
  }
}

interface Pause {
  longest: number;
  from: number;
}

/** In the page: drops the document on the composer and notes how long nothing else is done from then on. */
async function dropDocument(id: string) {
  const content = await (await fetch(`/api/chat/documents/${id}`)).blob();
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File([content], 'scan.pdf'));
  await new Promise((resolve) => setTimeout(resolve, 1000));
  let last = performance.now();
  const pause: Pause = { longest: 0, from: last };
  Object.assign(window, { pause });
  document.querySelector('form')?.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }));
  const channel = new MessageChannel();
  channel.port1.onmessage = () => {
    const now = performance.now();
    pause.longest = Math.max(pause.longest, now - last);
    last = now;
    setTimeout(() => channel.port2.postMessage(null), 4);
  };
  channel.port2.postMessage(null);
}

/** So many scanned pages of about a megabyte each. */
async function scannedPdf(pages: number): Promise<Buffer> {
  const size = { width: 1240, height: 1754 };
  const noise = { type: 'gaussian', mean: 200, sigma: 30 } as const;
  const picture = await sharp({ create: { ...size, channels: 3, background: 'white', noise } })
    .jpeg({ quality: 90 })
    .toBuffer();
  const parts: Buffer[] = [Buffer.from('%PDF-1.4\n')];
  const places: number[] = [];
  let length = parts[0]?.length ?? 0;
  const add = (...pieces: (string | Buffer)[]) => {
    places.push(length);
    const object = Buffer.concat(
      [`${places.length} 0 obj\n`, ...pieces, '\nendobj\n'].map((piece) => Buffer.from(piece)),
    );
    parts.push(object);
    length += object.length;
  };
  const kids = Array.from({ length: pages }, (_, at) => `${3 + 3 * at} 0 R`).join(' ');
  add('<< /Type /Catalog /Pages 2 0 R >>');
  add(`<< /Type /Pages /Count ${pages} /Kids [${kids}] >>`);
  const draw = 'q 595 0 0 842 0 0 cm /Scan Do Q';
  for (let at = 0; at < pages; at += 1) {
    const [content, scan] = [4 + 3 * at, 5 + 3 * at];
    const resources = `<< /XObject << /Scan ${scan} 0 R >> >>`;
    add(`<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${content} 0 R /Resources ${resources} >>`);
    add(`<< /Length ${draw.length} >>\nstream\n${draw}\nendstream`);
    const kind = '/Type /XObject /Subtype /Image /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode';
    const head = `<< ${kind} /Width ${size.width} /Height ${size.height} /Length ${picture.length} >>\nstream\n`;
    add(head, picture, '\nendstream');
  }
  const table = places.map((place) => `${String(place).padStart(10, '0')} 00000 n \n`).join('');
  const end = `trailer\n<< /Size ${places.length + 1} /Root 1 0 R >>\nstartxref\n${length}\n%%EOF\n`;
  return Buffer.concat([...parts, Buffer.from(`xref\n0 ${places.length + 1}\n0000000000 65535 f \n${table}${end}`)]);
}
