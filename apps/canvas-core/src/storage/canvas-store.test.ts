/*
 * Runs the canvas store against real files in a temporary home that each test gets anew. The tests
 * cover the round trip of a document, its exact text, the checks on stored values, the listing,
 * and changes to preferences, including simultaneous ones and damaged files. They share `doc` as a
 * constant and derive variants by spreading it, so no test may alter it. Several expected names
 * and counts follow from `doc` and `project`.
 */
import { copyFile, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { canvasUri } from '../document/canvas-uri';
import { CanvasSessionEngine } from '../engine/session-engine';
import { box, documentWith, frame, text } from '../testing/documents';
import { CanvasStore } from './canvas-store';
import { documentText, validateCanvasDocument } from './document-file';
import { projectHash } from './project-folders';

const project = '/home/ana/site';
let home: string;
let store: CanvasStore;
// The store remembers summaries between listings, so a new one is made along with the folder.
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'varnok-canvas-'));
  store = new CanvasStore(home);
});
afterEach(() => rm(home, { recursive: true, force: true }));

// Dot segments and a trailing slash must not change the key. The Windows row compares two
// spellings, so letter case and the last backslash must not matter there either.
test.each([
  ['/home/ana/site', 'linux', '4264b5c0deb6ae2a'],
  ['/home/ana/./x/../site/', 'linux', '4264b5c0deb6ae2a'],
  ['/', 'linux', 'e3b0c44298fc1c14'],
  ['C:\\Work\\Site\\', 'win32', projectHash('c:\\work\\site', 'win32')],
] as const)('the key of %s on %s', (folder, platform, key) => {
  expect(projectHash(folder, platform)).toBe(key);
});

/**
 * Quotes, a line break, a letter beyond ASCII and nested boxes make the text worth comparing. The
 * listing test counts on its two frames and one loose layer.
 */
const doc = documentWith([frame('f', [text('ä "quoted"\n'), box('a', [box('b')])]), frame('g')], [text('p')]);

test('a document is stored as people can read it, and comes back', async () => {
  const path = await store.save(project, doc);
  expect(path).toBe(join(home, 'canvas', '4264b5c0deb6ae2a', 'cnv_test.canvas.json'));
  expect(await readFile(path, 'utf8')).toBe(`${JSON.stringify(doc, null, 2)}\n`);
  // The mask leaves only the permission bits: the owner may read and write, others nothing.
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  // The atomic write must leave no temporary file beside the document.
  expect(await readdir(dirname(path))).toEqual(['cnv_test.canvas.json']);
  expect(await store.load(project, doc.id)).toEqual(doc);
  expect(await store.remove(project, doc.id)).toBe(true);
  // Removing twice is no error, whereas loading what is gone fails with the file system's code.
  expect(await store.remove(project, doc.id)).toBe(false);
  await expect(store.load(project, doc.id)).rejects.toMatchObject({ code: 'ENOENT' });
});

test('the text of a large document comes in pieces and is the same', () => {
  // An undefined field has to vanish from the text, as it does with JSON.stringify.
  const layers = Array.from({ length: 3000 }, (_, index) =>
    box(`b${index}`, [text(`t${index}`)], { visible: undefined }),
  );
  // A text layer's `children` aren't checked on loading, so the writer must cope with null, a
  // string and an empty list there.
  const odd = { ...text('odd'), children: [null, 'x', []] };
  const large = documentWith([frame('f', [...layers, odd])], []);
  const pieces = [...documentText(large)];
  // The last piece always comes, so only a higher count shows that the text was really divided.
  expect(pieces.length).toBeGreaterThan(3);
  expect(pieces.join('')).toBe(`${JSON.stringify(large, null, 2)}\n`);
});

test('a canvas that changes while it is saved is stored as it was', async () => {
  const engine = new CanvasSessionEngine(doc);
  // Not awaited on purpose: `save` has taken its kept copy by the time it returns the promise, and
  // the deletion below falls into the writing.
  const saved = store.save(project, engine.snapshot());
  engine.deleteLayers(['f'], { actor: 'user' });
  await saved;
  expect((await store.load(project, doc.id)).pages).toEqual(doc.pages);
});

// Every row after the first spoils one field of a good document. The later rows go deeper: a page
// without frames, an order that is no list, and a null inside a frame's children.
test.each([
  [null, 'Invalid canvas document: expected JSON object'],
  [{ ...doc, schema: 2 }, 'Unsupported canvas schema version: 2'],
  [{ ...doc, id: '../x' }, 'Invalid canvas document id'],
  [{ ...doc, name: 1 }, 'Invalid canvas document name'],
  [{ ...doc, revision: 1.5 }, 'Invalid canvas document revision'],
  [{ ...doc, pages: {} }, 'Invalid canvas document pages'],
  [{ ...doc, pages: [null] }, 'Invalid canvas document pages'],
  [{ ...doc, pages: [{ id: 'pg_1' }] }, 'Invalid canvas document pages'],
  [{ ...doc, pages: [{ id: 'pg_1', frames: [], order: 5 }] }, 'Invalid canvas document pages'],
  [{ ...doc, pages: [{ id: 'pg_1', frames: [{ id: 'f', children: [null] }] }] }, 'Invalid canvas document pages'],
])('no document: %#', (value, message) => {
  expect(() => validateCanvasDocument(value)).toThrow(message);
});

test('a listing holds the canvases with content, newest first', async () => {
  // The far date puts this canvas first, whatever date `doc` bears.
  const other = { ...doc, id: 'cnv_other', updatedAt: '2999-01-01T00:00:00.000Z' };
  await Promise.all([
    store.save(project, doc),
    store.save(project, other),
    store.save(project, { ...documentWith([]), id: 'cnv_empty' }),
  ]);
  const file = store.filePath(project, doc.id);
  // The copy holds the id `cnv_test` under another name, so it can't be loaded and must not be
  // listed. The broken file, the empty canvas and the preferences file have to stay out too.
  await copyFile(file, store.filePath(project, 'cnv_copied'));
  await writeFile(store.filePath(project, 'cnv_broken'), '{');
  await writeFile(join(dirname(file), 'preferences.json'), '[]');
  expect((await store.list(project)).map(({ id }) => id)).toEqual(['cnv_other', 'cnv_test']);
  // The files are unchanged since the first listing, so this also checks the remembered summary.
  // The layer count is 1 because layers inside frames aren't included.
  expect((await store.list(project))[1]).toEqual({
    id: doc.id,
    name: 'Test',
    revision: 0,
    pageCount: 1,
    frameCount: 2,
    layerCount: 1,
    updatedAt: doc.updatedAt,
    filePath: file,
  });
  await expect(store.load(project, 'cnv_copied')).rejects.toThrow('Invalid canvas document id');
  expect(await store.list('/elsewhere')).toEqual([]);
});

test('an id never leaves the folder', async () => {
  // `filePath` throws at once, while `load` is async and turns the same error into a rejection.
  expect(() => store.filePath(project, '../x')).toThrow('Invalid canvas ID: "../x"');
  await expect(store.load(project, 'a/b')).rejects.toThrow('Invalid canvas ID: "a/b"');
});

const reference = canvasUri({ canvasId: 'cnv_test', layerIds: [] });

test('preferences are changed one after another, and only as they were last seen', async () => {
  const add = (text: string, more = {}) =>
    store.changeMemory(project, { scope: 'project', action: 'add', text, ...more }, 'Home');
  // All four start together and must still take effect in order. The blank one fails without
  // stopping those behind it; the last equals the trimmed first, so it succeeds and adds nothing.
  const results = await Promise.allSettled([add(' Calm '), add(' '), add('Loud', { reference }), add('Calm')]);
  expect(results.map((result) => result.status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled']);
  const { personal, project: entries } = await store.memory(project);
  expect([personal, entries]).toEqual([
    [],
    [
      { id: expect.any(String), text: 'Calm', sourceName: 'Home' },
      { id: expect.any(String), text: 'Loud', reference, sourceName: 'Home' },
    ],
  ]);
  const [calm, loud] = entries;
  // `loud` stays as it was first read. After the update to "Louder" it is out of date, which is
  // why the removal that follows is refused.
  const change = (action: 'update' | 'remove', previous = loud, text?: string) =>
    store.changeMemory(project, { scope: 'project', action, previous, text });
  expect((await change('update', loud, 'Louder')).project[1]).toMatchObject({ text: 'Louder', reference });
  await expect(change('remove')).rejects.toThrow('This preference changed. Reopen preferences to refresh.');
  await expect(change('update', calm, ' ')).rejects.toThrow('Invalid Canvas preference change.');
  expect((await change('remove', calm)).project).toHaveLength(1);
});

test('a personal preference has no reference', async () => {
  const change = { scope: 'personal', action: 'add', text: 'x' } as const;
  await expect(store.changeMemory(project, { ...change, reference })).rejects.toThrow(
    'Invalid Canvas preference or reference.',
  );
  const file = store.memoryPath(project, 'personal');
  expect(file).toBe(join(home, 'canvas', 'preferences.json'));
  // The refused change has written nothing, so the folder may not exist yet.
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, JSON.stringify([{ id: '1', text: 'x', reference }]));
  // The reference makes a personal entry invalid on reading too: it is dropped, with a warning.
  expect(await store.memory(project)).toMatchObject({ personal: [], warning: expect.any(String) });
  // The cast gets a wrong scope past the types to reach the check at run time.
  expect(() => store.memoryPath(project, 'team' as never)).toThrow('Choose personal or project preferences.');
});

test('of a damaged file the entries that can be read count, and a change sets it aside', async () => {
  const add = (text: string) => store.changeMemory(project, { scope: 'personal', action: 'add', text });
  await add('Calm');
  const file = store.memoryPath(project, 'personal');
  // Only the first bracket is replaced, the one that opens the list, so a bad entry lands before
  // the good one.
  const damaged = (await readFile(file, 'utf8')).replace('[', '[{ "text": 5 },');
  await writeFile(file, damaged);
  const { personal, warning } = await store.memory(project);
  expect([personal.map(({ text }) => text), warning]).toEqual([['Calm'], 'Some design preferences can’t be read.']);
  // No warning is expected here: the saved file holds valid entries only.
  expect(await add('Clear')).toEqual({
    personal: [expect.objectContaining({ text: 'Calm' }), expect.objectContaining({ text: 'Clear' })],
    project: [],
  });
  expect(await readFile(`${file}.damaged`, 'utf8')).toBe(damaged);
  // Text cut off midway isn't JSON, so no entry can be recovered from it.
  await writeFile(file, '[{ "id": "1", "te');
  expect(await store.memory(project)).toMatchObject({ personal: [], warning });
});
