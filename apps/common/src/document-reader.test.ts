import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createDocumentReader } from './document-reader';
import { testFolder } from './test-folder';

test('a document that takes too long fails alone', async () => {
  const programs = await testFolder();
  await writeFile(join(programs, 'package.json'), '{"type": "module"}');
  const program = `import { parentPort } from 'node:worker_threads';
    parentPort.on('message', ({ kind, bytes }) => {
      while (kind === 'xlsx');
      parentPort.postMessage({ text: kind + bytes.length });
    });`;
  await writeFile(join(programs, 'document-reader.js'), program);
  const reader = createDocumentReader(programs, 1500);
  const bytes = new Uint8Array(3);
  const slow = reader.read('xlsx', bytes).catch(String);
  const others = (['docx', 'pdf', 'pptx'] as const).map((kind) => reader.read(kind, bytes));
  expect(await Promise.all(others)).toEqual([{ text: 'docx3' }, { text: 'pdf3' }, { text: 'pptx3' }]);
  expect(await slow).toContain('takes too long');
  expect(await reader.read('docx', bytes)).toEqual({ text: 'docx3' });
  reader.close();
});
