import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { utils, write } from '@e965/xlsx';
import type { ChatGeneratedFile, FileReference } from '@varnok/desktop/shared/service-records';
import { strToU8, zipSync } from 'fflate';
import sharp from 'sharp';
import { afterEach, expect, test, vi } from 'vitest';
import { chatsOf, message } from './support/chats';
import { type Answer, call, type ModelServer, say, startModelServer } from './support/model-server';
import { startService, type TestService } from './support/service';

let service: TestService;
let model: ModelServer;
let { read, create, send, lastOf, upload } = {} as ReturnType<typeof chatsOf>;
const start = async () => {
  model = await startModelServer();
  for (const [name, value] of Object.entries(model.env)) vi.stubEnv(name, value);
  service = await startService();
  ({ read, create, send, lastOf, upload } = chatsOf(service));
};
afterEach(async () => {
  await service.close();
  model.close();
  vi.unstubAllEnvs();
});

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'red' } })
    .png()
    .toBuffer();
const PNG = await picture(40, 30);
const word = (text: string) => {
  const body = `<w:document xmlns:w="w"><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:document>`;
  return zipSync({ 'word/document.xml': strToU8(body), 'word/media/a.png': PNG });
};
const pdf = (text: string) => {
  const page = `BT /F1 12 Tf 10 50 Td (${text}) Tj ET`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${page.length} >> stream\n${page}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join('');
  return Buffer.from(`%PDF-1.4\n${body}trailer << /Root 1 0 R >>\n%%EOF`);
};
const sheet = (rows: unknown[][]) => {
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet(rows), 'Prices');
  return new Uint8Array(write(book, { type: 'buffer', bookType: 'xlsx' }));
};
const named = (name: string) => ({ 'x-file-name': name, 'x-document-kind': name.split('.').at(-1) ?? '' });
const addressOf = (chat: string, { id, kind }: FileReference, sub = '') =>
  `/api/chat/files/${id}${sub}?kind=${kind}&conversation=${chat}`;

const wrongKind = (name: string) => ({
  status: 415,
  error: `${name} can’t be attached. Use a PNG, JPEG or WebP image, or a PDF, DOCX, XLSX, PPTX, MD, CSV or TXT document.`,
});
test.each<[string, Uint8Array, Record<string, string>, object]>([
  ['a text as a picture', Buffer.from('Hello'), {}, wrongKind('A photo.png')],
  ['a drawing as a picture', Buffer.from('<svg a="WEBP"></svg>'), {}, wrongKind('A photo.png')],
  ['a text named .pdf', Buffer.from('Hello'), named('a.pdf'), wrongKind('a.pdf')],
  ['a table named .docx', sheet([['a']]), named('a.docx'), wrongKind('a.docx')],
  [
    'a photo of 12 MB',
    new Uint8Array(12_000_000),
    {},
    { status: 413, error: 'A photo.png can’t be attached. Images must be no larger than 5 MiB.' },
  ],
  ['half a picture', PNG.subarray(0, PNG.length - 20), {}, { status: 422, error: 'A photo.png is damaged.' }],
  [
    'an odd name',
    PNG,
    { 'x-file-name': encodeURIComponent('../a\nb/صورة.png') },
    { status: 200, name: '../a b/صورة.png', kind: 'image' },
  ],
  ['pictures in a text', word('Hi'), named('a.docx'), { warning: 'Its pictures are left out, only the text is read.' }],
])('an upload of %s', async (_, content, headers, expected) => {
  await start();
  expect(await upload(content, headers)).toMatchObject(expected);
});

test.each<[string, BufferEncoding]>([
  ['Käse.md', 'utf8'],
  ['Käse.csv', 'latin1'],
  ['Käse.txt', 'utf16le'],
])('the text %s in %s is read and shown as it was written', async (name, encoding) => {
  await start();
  const mark = encoding === 'utf16le' ? '\ufeff' : '';
  const bytes = Buffer.from(`${mark}Käse,4.50`, encoding);
  const { id, kind } = await upload(bytes, { ...named(name), 'x-file-name': encodeURIComponent(name) });
  model.answers.push(say('Cheese'), say('Cheese'));
  const chat = await create();
  await send(chat, message('What is it?', { attachments: [id] }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed' });
  expect(JSON.stringify(model.requests[0]?.messages.at(-1)?.content)).toContain(`“${name}”:\\n<document>\\nKäse,4.50`);
  const shown = await service.ask(`GET ${addressOf(chat, { id, kind: 'attachment' }, '/content')}`);
  const [, charset] = shown.headers.get('content-type')?.split('charset=') ?? [];
  expect([kind, new TextDecoder(charset).decode(await shown.arrayBuffer())]).toEqual([name.slice(5), 'Käse,4.50']);
});

test('pictures come as pictures and documents as text, what is too long by a tool', async () => {
  await start();
  const attached = [
    await upload(PNG),
    await upload(pdf('The rent is 900'), named('lease.pdf')),
    await upload(word(`${'Long words. '.repeat(3000)}The end is near`), named('book.docx')),
    await upload(sheet([['Tea', 2.5]]), named('prices.xlsx')),
  ];
  let found = '';
  model.answers.push(
    call('read_document', { name: 'book.docx', find: 'the end is' }),
    (response, request) => {
      found = request.results[0];
      return say('900')(response, request);
    },
    say('Rent'),
  );
  const chat = await create();
  await send(chat, message('How much?', { attachments: attached.map(({ id }) => id) }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', text: '900' });
  const sent = JSON.stringify(model.requests[0]?.messages.at(-1)?.content);
  expect(sent).toContain('data:image/png;base64,');
  expect(sent).toContain('[Page 1]\\nThe rent is 900');
  expect(sent).toContain('Tea,2.5');
  expect(sent).not.toContain('The end is near');
  expect(found).toContain('The end is near');
});

test('documents with one name, and earlier versions, are each read by a name of their own', async () => {
  await start();
  const long = async (end: string) => (await upload(word('Terms. '.repeat(5000) + end), named('terms.docx'))).id;
  const write = (content: string): Answer[] => [call('write_file', { name: 'list.md', content }), say('Done')];
  model.answers.push(...write('Ketchup: 3'), say('List'));
  const chat = await create();
  await send(chat, message('Compare, and list', { attachments: [await long('Hall'), await long('Garden')] }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed' });
  model.answers.push(...write('Nothing'));
  await send(chat, message('No ketchup'));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', files: [{ name: 'list.md' }] });

  const names = ['terms.docx', 'terms.docx (2)', 'list.md (version 1)', 'list.md'];
  const reads = names.map((name) => call('read_document', { name, from: 35_000 * Number(name.startsWith('terms')) }));
  model.answers.push(...reads, call('write_file', { name: 'list.md (version 1)', content: 'Ketchup: 3' }), say('Back'));
  await send(chat, message('Put it back'));
  await expect.poll(() => lastOf(chat)).toMatchObject({ text: 'Back', files: [{ name: 'list.md' }] });
  expect(model.requests.at(-1)?.results.map((text: string) => text.split('\n')[0])).toMatchObject([
    'Hall',
    'Garden',
    'Ketchup: 3',
    'Nothing',
    {},
  ]);
});

test('a document can still be read when the conversation around it has grown too long for the model', async () => {
  await start();
  const long = 'Long words. '.repeat(4000);
  model.answers.push(say(long), say('Title'));
  const chat = await create();
  const { id } = await upload(pdf('The rent is 900'), named('lease.pdf'));
  await send(chat, message('Hello', { attachments: [id] }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed' });
  const refuseLong: Answer = (response, request) => {
    if (JSON.stringify(request.messages).includes(long)) {
      response.writeHead(400).end('{"error":{"message":"prompt is too long: maximum context length"}}');
    } else return call('read_document', { name: 'lease.pdf' })(response, request);
  };
  model.answers.push(...Array(7).fill(refuseLong));
  await send(chat, message('What is the rent?'));
  await expect.poll(() => model.requests.at(-1)?.results.join()).toContain('The rent is 900');
});

test('a question about an open file is about that one, whatever was made since', async () => {
  await start();
  model.answers.push(call('write_file', { name: 'card.md', content: 'Thank you' }), say('Done'), say('Card'));
  const chat = await create();
  const { id } = await upload(pdf('The rent is 900'), named('lease.pdf'));
  await send(chat, message('A card to this house', { attachments: [id] }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', files: [{ name: 'card.md' }] });
  model.answers.push(say('900'));
  await send(chat, message('In one sentence', { fileContext: { id, kind: 'attachment' } }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', text: '900' });
  const sent = JSON.stringify(model.requests.at(-1)?.messages);
  expect(sent).toContain('You made “card.md”.');
  expect(sent).toContain('The user has “lease.pdf” open');
});

test('an open file has its next version when it is changed, and another name makes another file', async () => {
  await start();
  const write = (content: string, name?: string): Answer[] => [call('write_file', { name, content }), say('Done')];
  model.answers.push(...write('Tea,2\n', 'prices.csv'), say('Prices'));
  const chat = await create();
  await send(chat, message('A price list, please'));
  await expect
    .poll(() => lastOf(chat))
    .toMatchObject({ state: 'completed', files: [{ name: 'prices.csv', kind: 'csv' }] });
  const [first] = ((await lastOf(chat))?.files ?? []) as [ChatGeneratedFile];
  model.answers.push(...write('Tea,3\n'));
  await send(chat, message('Tea is 3', { fileContext: first.reference }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', files: [{ name: 'prices.csv' }] });
  expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain('Tea,2');
  model.answers.push(...write('Tea,1\n', 'costs.csv'));
  await send(chat, message('And what we pay', { fileContext: first.reference }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', files: [{ name: 'costs.csv' }] });
  const { history } = await read(`GET ${addressOf(chat, first.reference)}`);
  const texts = history.map(async ({ reference }: { reference: FileReference }) => {
    const response = await service.ask(`GET ${addressOf(chat, reference, '/content')}&download=1`);
    expect(response.headers.get('content-disposition')).toContain('prices.csv');
    return response.text();
  });
  expect(await Promise.all(texts)).toEqual(['Tea,2\n', 'Tea,3\n']);
});

test('markup is served as plain text, small pictures are small, and no browser stores them', async () => {
  await start();
  model.answers.push(
    call('write_file', { name: 'page.html', content: '<script>alert(1)</script>' }),
    say('Done'),
    say('Page'),
  );
  const chat = await create();
  const large = await upload(await picture(3000, 1000));
  await send(chat, message('A page', { attachments: [large.id] }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed' });
  const [page] = ((await lastOf(chat))?.files ?? []) as [ChatGeneratedFile];
  const served = await service.ask(`GET ${addressOf(chat, page.reference, '/content')}`);
  expect(served.headers.get('content-type')).toBe('text/plain; charset=utf-8');
  expect(await read(`GET ${addressOf(chat, page.reference)}`)).toMatchObject({ mime: 'text/html', kind: 'html' });
  const small = await service.ask(`GET ${addressOf(chat, { id: large.id, kind: 'attachment' }, '/content')}&small=1`);
  expect(small.headers.get('cache-control')).toBe('no-store');
  expect(await sharp(await small.arrayBuffer()).metadata()).toMatchObject({ format: 'webp', width: 1200, height: 400 });
});

test('an open picture is changed into its next version', async () => {
  await start();
  model.answers.push(call('change_picture', { prompt: 'Make it blue' }), say('It is blue now.'), say('Blue'));
  const chat = await create();
  const { id } = await upload(PNG);
  await send(chat, message('Blue, please', { fileContext: { id, kind: 'attachment' } }));
  await expect.poll(() => lastOf(chat)).toMatchObject({ state: 'completed', text: 'It is blue now.', generated: {} });
  const { generated } = (await lastOf(chat)) ?? {};
  const { history } = await read(`GET ${addressOf(chat, { id: generated?.id ?? '', kind: 'generated' })}`);
  expect(history.map((version: FileReference) => version.id)).toEqual([id, generated?.id]);
});

test('a Word document is shown as PDF where an office program is installed', async () => {
  await start();
  const chat = await create();
  const { id } = await upload(word('Hi'), named('a.docx'));
  const at = (sub: string) => addressOf(chat, { id, kind: 'attachment' }, sub);
  const programs = await mkdtemp(join(tmpdir(), 'varnok-office-'));
  vi.stubEnv('PATH', programs);
  const error = 'Preview is unavailable for this format. Download the file to open it.';
  expect(await read(`POST ${at('/preview')}`)).toEqual({ status: 200, state: 'failed', error });

  // Takes what the real program is given, and leaves its result in the same place. That one asks for
  // whatever a document links to, unless its profile forbids it.
  const program = join(programs, 'soffice');
  await writeFile(
    program,
    `#!${process.execPath}
const [out, source] = process.argv.slice(-2);
const fs = require('fs');
const profile = process.argv.find((word) => word.startsWith('-env:UserInstallation=')).split('=')[1];
const settings = fs.readFileSync(new URL(profile + '/user/registrymodifications.xcu'), 'utf8');
if (!/"BlockUntrustedRefererLinks"[^>]*><value>true</.test(settings)) process.exit(1);
fs.writeFileSync(out + '/document.pdf', '%PDF- of ' + fs.statSync(source).size);
`,
  );
  await chmod(program, 0o755);
  expect(await read(`POST ${at('/preview')}`)).toMatchObject({ state: 'queued' });
  await expect.poll(() => read(`GET ${at('/status')}`)).toMatchObject({ state: 'ready' });
  const response = await service.ask(`GET ${at('/render')}`);
  expect([response.headers.get('content-type'), await response.text()]).toEqual([
    'application/pdf',
    `%PDF- of ${word('Hi').length}`,
  ]);
  await rm(programs, { recursive: true });
});
