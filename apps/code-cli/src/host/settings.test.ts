import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { openSettings } from './settings';

test.each([
  ['a comma too much', '{"instructions": "Write short sentences.", "compaction": false,}', true],
  ['one member that is wrong', '{"instructions": "Write short sentences.", "compaction": "no"}', false],
  ['another shape', '{"agents": {"instructions": "Write short sentences."}}', true],
])('settings with %s are kept beside what the next change writes', async (_, text, lost) => {
  const config = await testFolder();
  const file = join(config, 'settings.json');
  await writeFile(file, text);
  const settings = await openSettings(config);
  await settings.write({ snapshots: false });
  expect(settings.current).toMatchObject({ instructions: lost ? '' : 'Write short sentences.', compaction: true });
  expect(await readFile(`${file}.damaged`, 'utf8')).toBe(text);
});
