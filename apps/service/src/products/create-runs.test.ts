import { expect, test } from 'vitest';
import { openDatabase } from '../database';
import type { FileRecords } from '../files/file-records';
import type { Engines } from '../results/engines';
import type { Usage } from '../usage';
import { createRuns } from './create-runs';
import type { SessionRow } from './create-sessions';

test('the end of a run is told on a full disk too, and stored once there is room', async () => {
  const database = openDatabase(':memory:');
  const session: SessionRow = {
    id: 's',
    account: 'a',
    title: '',
    graph: '{}',
    revision: 1,
    temporary: 0,
    expires_at: null,
    updated_at: 0,
    writer: '',
    writer_since: 0,
  };
  database.insert('sessions', { ...session });
  const limitPages = (most: number) => database.all(`pragma max_page_count = ${most}`);
  // Longer than the room that is left in a page.
  const error = 'The picture server is away. '.repeat(500);
  const picture = async () => {
    limitPages(1);
    throw new Error(error);
  };
  const usage: Partial<Usage> = { take: async () => undefined };
  const runs = createRuns(database, {} as FileRecords, { picture } as Partial<Engines> as Engines, usage as Usage);
  runs.start(session, { key: 'k', kind: 'image', prompt: 'A harbour', references: [], settings: {} });
  const failed = { key: 'k', status: 'failed', error };
  await expect.poll(() => runs.of('s')).toEqual([failed]);
  const stored = () => database.first<{ record: string }>('select record from runs')?.record;
  expect(stored()).toContain('responding');
  limitPages(1000);
  expect(runs.of('s')).toEqual([failed]);
  expect(JSON.parse(stored() ?? '')).toEqual(failed);
});
