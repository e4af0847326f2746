import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { readWaitingSends } from './waiting-sends';

test.each(['{}', 'null', '[', ''])(
  'a file with %j in place of waiting messages keeps no host from starting',
  async (text) => {
    const data = await testFolder();
    await writeFile(join(data, 'waiting-sends.json'), text);
    expect(await readWaitingSends(data)).toEqual([]);
  },
);
