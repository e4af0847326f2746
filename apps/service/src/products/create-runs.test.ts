import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { openDatabase } from '../database';
import { createFileRecords, type FileRecords } from '../files/file-records';
import type { StoredFiles } from '../files/stored-files';
import type { Engines } from '../results/engines';
import type { Usage } from '../usage';
import { createRuns } from './create-runs';
import type { SessionRow } from './create-sessions';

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
const usage = { take: async () => undefined } as Partial<Usage> as Usage;
const request = { kind: 'image', prompt: 'A harbour', references: [], settings: {} };

test('the end of a run is told on a full disk too, and stored once there is room', async () => {
  const database = openDatabase(':memory:');
  database.insert('sessions', { ...session });
  const limitPages = (most: number) => database.all(`pragma max_page_count = ${most}`);
  // Longer than the room that is left in a page.
  const error = 'The picture server is away. '.repeat(500);
  const picture = async () => {
    limitPages(1);
    throw new Error(error);
  };
  const runs = createRuns(database, {} as FileRecords, { picture } as Partial<Engines> as Engines, usage);
  runs.start(session, { key: 'k', ...request });
  const failed = { key: 'k', status: 'failed', error };
  await expect.poll(() => runs.of('s')).toEqual([failed]);
  const stored = () => database.first<{ record: string }>('select record from runs')?.record;
  expect(stored()).toContain('responding');
  limitPages(1000);
  expect(runs.of('s')).toEqual([failed]);
  expect(JSON.parse(stored() ?? '')).toEqual(failed);
});

test('a picture that is made again is the next version of what its bubble showed, also after a failure', async () => {
  const database = openDatabase(':memory:');
  database.insert('sessions', { ...session });
  const stored: Partial<StoredFiles> = { write: async () => {} };
  const files = createFileRecords(database, stored as StoredFiles, Date.now);
  const size = { width: 4, height: 4 };
  const content = await sharp({ create: { ...size, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
  const picture = vi.fn<Engines['picture']>(async () => ({ content, mime: 'image/png', ...size }));
  const runs = createRuns(database, files, { picture } as Partial<Engines> as Engines, usage);
  const make = async (key: string, before?: string) => {
    const graph = JSON.stringify({ nodes: [{ key, ...(before ? { before: { key: before } } : {}) }], edges: [] });
    runs.start({ ...session, graph }, { key, ...request });
    const run = () => runs.of('s').find((each) => each.key === key);
    await expect.poll(() => run()?.status).toMatch(/completed|failed/);
    return run()?.result?.id ?? '';
  };
  const first = await make('first');
  picture.mockRejectedValueOnce(new Error('Away'));
  expect(await make('failed', 'first')).toBe('');
  const second = await make('second', 'first');
  const other = await make('other');
  const versions = (id: string) => files.versions(files.get('a', id)).map((version) => version.id);
  expect([versions(first), versions(other)]).toEqual([[first, second], [other]]);
  const names = [first, second, other].map((id) => files.get('a', id).name);
  expect(names).toEqual(['A harbour.png', 'A harbour 2.png', 'A harbour 3.png']);
});
