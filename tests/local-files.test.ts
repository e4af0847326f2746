import { mkdir, mkdtemp, readFile, rm, stat, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, memoryOf, startApplication } from './support/application';

let application: Application;
let project: string;
beforeAll(async () => {
  project = await mkdtemp(join(tmpdir(), 'varnok-project-'));
  application = await startApplication();
  await application.page.evaluate((folder) => window.varnokDesktop.code.addFolder(folder), project);
});
afterAll(async () => {
  await application.close();
  await rm(project, { recursive: true, force: true });
});

test('a file of an opened folder is read, saved and watched', async () => {
  const file = join(project, 'notes.txt');
  await writeFile(file, '\ufeffGrüße\r\n');
  const result = await application.page.evaluate(async (path) => {
    const { files } = window.varnokDesktop;
    const changed = new Promise<void>((resolve) => {
      files.watch(path, resolve);
    });
    const info = await files.info(path);
    const { text } = await files.readText(path);
    const modified = await files.writeText(path, `${text}bis bald`);
    await changed;
    return { info, text, modified };
  }, file);
  expect(result.info).toMatchObject({ name: 'notes.txt', kind: 'text', size: 12 });
  expect(result.text).toBe('\ufeffGrüße\r\n');
  expect(await readFile(file, 'utf8')).toBe('\ufeffGrüße\r\nbis bald');
  expect(result.modified).toBe((await stat(file)).mtimeMs);
});

test('files outside are refused everywhere', async () => {
  const outside = join(application.userData, 'desktop-settings.json');
  const answers = await application.page.evaluate(async (path) => {
    const { files } = window.varnokDesktop;
    const message = (error: unknown) => String(error);
    return {
      info: await files.info(path).catch(message),
      read: await files.readText(path).catch(message),
      write: await files.writeText(path, '').catch(message),
      open: await files.openDefault(path).catch(message),
      served: (await fetch(`/local-file?path=${encodeURIComponent(path)}`)).status,
    };
  }, outside);
  const refused = expect.stringContaining('This file is not open in Varnok');
  expect(answers).toEqual({ info: refused, read: refused, write: refused, open: refused, served: 404 });
});

test('a player reads parts of a large file, and the shell holds none of it', async () => {
  const file = join(project, 'film.mp4');
  await writeFile(file, 'start');
  await truncate(file, 1024 ** 3);
  const before = await memoryOf(application);
  const parts = await application.page.evaluate(async (path) => {
    const url = `/local-file?path=${encodeURIComponent(path)}`;
    const first = await fetch(url, { headers: { range: 'bytes=0-4' } });
    const rest = await fetch(url, { headers: { range: 'bytes=5-' } });
    const reader = rest.body?.getReader();
    let read = 0;
    while (read < 300_000_000) read += (await reader?.read())?.value?.byteLength ?? Number.POSITIVE_INFINITY;
    // The rest is asked for, but not taken.
    await new Promise((resolve) => setTimeout(resolve, 500));
    return { status: first.status, type: first.headers.get('content-type'), text: await first.text(), read };
  }, file);
  expect(parts).toMatchObject({ status: 206, type: 'video/mp4', text: 'start' });
  expect(Number.isFinite(parts.read)).toBe(true);
  // Garbage of the moment counts too; the file itself would be ten times this.
  expect((await memoryOf(application)) - before).toBeLessThan(100);
});

test('pasted files are kept under names that every system takes', async () => {
  const names = ['../../x', 'nul.txt', `${'long'.repeat(75)}.png`];
  const saved = await application.page.evaluate(async (given) => {
    const { files } = window.varnokDesktop;
    const paths: string[] = [];
    for (const name of given) paths.push(await files.save(name, new TextEncoder().encode(name)));
    const served = await fetch(`/local-file?path=${encodeURIComponent(paths[0] ?? '')}`);
    return { paths, text: await served.text() };
  }, names);
  expect(saved.paths.map((path) => basename(path))).toEqual(['x', '_nul.txt', `${'long'.repeat(29)}.png`]);
  for (const path of saved.paths) expect(path.startsWith(join(application.userData, 'code-attachments'))).toBe(true);
  expect(saved.text).toBe('../../x');
});

test("the working folders of conversations can't be opened as projects", async () => {
  await mkdir(join(application.codeHome, 'cache/conversation-draft'), { recursive: true });
  const projects = await application.page.evaluate(
    async (folder) => {
      await window.varnokDesktop.code.addFolder(folder);
      return window.varnokDesktop.code.projects();
    },
    join(application.codeHome, 'cache/conversation-draft'),
  );
  expect(projects).toEqual([project]);
});
