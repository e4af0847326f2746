import { execFileSync } from 'node:child_process';
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { extractCssCustomProperties, extractRepoDesignContext } from './project-design';

async function project(files: Readonly<Record<string, string | Uint8Array>>): Promise<string> {
  const folder = await testFolder();
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
  return folder;
}

test('reads a design document and the tokens of all style sheets, later ones first', async () => {
  const folder = await project({
    'DESIGN.md': ' \n',
    'docs/DESIGN.md': '  # Calm  ',
    'tokens.css': ':root { --ink: #111; --brand: #f50; }',
    'theme.css': 'body { color: red; }',
    'src/index.css': ':root { --ink: #222; }',
  });
  const { tokens, ...context } = await extractRepoDesignContext(folder);
  expect(context).toEqual({
    hasDesignDoc: true,
    designDocPath: 'docs/DESIGN.md',
    designDocSummary: '# Calm',
    cssFiles: ['tokens.css', 'src/index.css'],
    rawVarCount: 3,
  });
  expect(tokens.colors).toEqual({ ink: '#222', brand: '#f50' });
});

test('takes what is there of documents that are huge, of other encodings, or no files at all', async () => {
  const summaryOf = async (folder: string) => (await extractRepoDesignContext(folder)).designDocSummary;
  expect(await summaryOf(await project({ 'DESIGN.md': Buffer.alloc(50_000_000, 'ä') }))).toBe('ä'.repeat(2400));
  expect(await summaryOf(await project({ 'DESIGN.md': Buffer.from('\uFEFFRuhig', 'utf16le') }))).toBe('Ruhig');
  expect(await summaryOf(await project({ 'DESIGN.md': Buffer.from('Grün', 'latin1') }))).toBe('Grün');
  const odd = await project({ 'DESIGN.md/x': '', 'docs/diseno.md': 'Found' });
  execFileSync('mkfifo', [join(odd, 'docs/DESIGN.md')]);
  expect(await summaryOf(odd)).toBe('Found');
});

test('follows no link out of the project', async () => {
  const [secret, folder] = [await project({ key: 'secret' }), await project({})];
  await symlink(join(secret, 'key'), join(folder, 'DESIGN.md'));
  expect(await extractRepoDesignContext(folder)).toMatchObject({ hasDesignDoc: false });
});

test.each([
  ['--font-size-lg: 18px', 'fonts'],
  ['--radius-pill: 999px', 'radii'],
  ['--shadow-sm: 0 1px 2px rgb(0 0 0 / 0.1)', 'shadows'],
  ['--space-4: 1rem', 'spacing'],
  ['--line-height: 1.5', 'colors'],
  ['--logo: #222', 'colors'],
  ['--background: 0 0% 100%', 'colors'],
  ['--card-foreground: hsl(0 0% 9%)', 'colors'],
  ['--rounded-card: 8px', 'radii'],
  ['--space-scale: 1.25', undefined],
  [`--brand: ${'x'.repeat(161)}`, undefined],
])('%s belongs to %s', (declaration, bucket) => {
  const { tokens, count } = extractCssCustomProperties(`/* --old: #000; */ :root { ${declaration}; }`);
  expect(count).toBe(1);
  const found = Object.entries(tokens).find(([, values]) => Object.keys(values).length > 0);
  expect(found?.[0]).toBe(bucket);
});

test('of one kind a style sheet gives 32, however it is written', () => {
  const many = Array.from({ length: 40 }, (_, at) => `--ink-${at}: #111;`).join('');
  const { tokens, count } = extractCssCustomProperties(`${many} --last: red }`);
  expect([Object.keys(tokens.colors).length, count]).toEqual([32, 40]);
});

// A search that looks through the rest for each piece would take minutes.
test.each(['/*', '--a:', '-', '--a: b ', '--a '])('reads a sheet of nothing but "%s"', (text) => {
  expect(extractCssCustomProperties(`${text.repeat(200_000)};`).count).toBeLessThan(2);
});
