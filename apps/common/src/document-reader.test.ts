import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createDocumentReader } from './document-reader';
import { testFolder } from './test-folder';

const bytes = new Uint8Array(3);

async function builtPrograms(): Promise<string> {
  const programs = await testFolder();
  await writeFile(join(programs, 'package.json'), '{"type": "module"}');
  const program = `import { parentPort } from 'node:worker_threads';
    parentPort.on('message', ({ kind, bytes }) => {
      while (kind === 'xlsx');
      const answer = () => parentPort.postMessage({ text: kind + bytes.length });
      if (kind === 'pdf') return setTimeout(answer, 200);
      answer();
      if (kind === 'html') setTimeout(() => { throw new Error('Late'); }, 100);
    });`;
  await writeFile(join(programs, 'document-reader.js'), program);
  return programs;
}

test('a document that takes too long fails alone', async () => {
  const reader = createDocumentReader(await builtPrograms(), 5000);
  const slow = reader.read('xlsx', bytes).catch(String);
  const others = (['docx', 'pdf', 'pptx'] as const).map((kind) => reader.read(kind, bytes));
  expect(await Promise.all(others)).toEqual([{ text: 'docx3' }, { text: 'pdf3' }, { text: 'pptx3' }]);
  expect(await slow).toContain('takes too long');
  expect(await reader.read('docx', bytes)).toEqual({ text: 'docx3' });
  reader.close();
});

test('a thread that fails after its answer is replaced', async () => {
  const reader = createDocumentReader(await builtPrograms());
  const begun = once(process, 'worker');
  expect(await reader.read('html', bytes)).toEqual({ text: 'html3' });
  const [thread] = await begun;
  await new Promise((ended) => thread.once('exit', ended));
  expect(await reader.read('docx', bytes)).toEqual({ text: 'docx3' });
  // The next document may have begun in it.
  expect(await reader.read('html', bytes)).toEqual({ text: 'html3' });
  expect(await reader.read('pdf', bytes)).toEqual({ text: 'pdf3' });
  reader.close();
});
