import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import type { UpdateSource, WorkerProcess } from '../host/application-host';
import type { FeedEntry } from '../host/update-feed';
import { readManifest, updatePlatform } from './manifest';
import { createUpdater } from './updater';

const keys = generateKeyPairSync('rsa', {
  modulusLength: 2048,
  publicKeyEncoding: { type: 'spki', format: 'pem' },
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
});
const digest = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
const HOUR = 60 * 60 * 1000;
const time = (offset: number) => new Date(Date.now() + offset).toISOString();

type Release = [type: 'Full' | 'Delta', version: string];

/** A signed feed folder and an updater for it at version 1.0.0; `worker` answers what the installer would. */
async function setUp(releases: Release[], manifest: object = {}) {
  const base = await testFolder();
  const [feed, userData] = [join(base, 'releases'), join(base, 'data')];
  await mkdir(feed);
  const publish = async (changes: object = {}, signed = keys.privateKey) => {
    const assets: FeedEntry[] = [];
    for (const [Type, Version] of releases) {
      const FileName = `varnok-${Version}-${Type.toLowerCase()}.nupkg`;
      const bytes = Buffer.from(`${Type} ${Version}`);
      await writeFile(join(feed, FileName), bytes);
      assets.push({ Type, Version, FileName, SHA256: digest(bytes).toUpperCase(), Size: bytes.length });
    }
    const list = Buffer.from(JSON.stringify({ Assets: assets }));
    await writeFile(join(feed, 'releases.stable.json'), list);
    const raw = Buffer.from(
      JSON.stringify({
        schema: 1,
        platform: updatePlatform(),
        version: '1.2.0',
        feed: { file: 'releases.stable.json', sha256: digest(list), size: list.length },
        publishedAt: time(0),
        expiresAt: time(HOUR),
        rollback: false,
        ...manifest,
        ...changes,
      }),
    );
    await writeFile(join(feed, 'varnok-desktop.json'), raw);
    await writeFile(join(feed, 'varnok-desktop.json.sig'), sign('sha256', raw, signed));
  };
  await publish();

  const sources: (UpdateSource & { files: string[] })[] = [];
  const worker = vi.fn(async (_source: UpdateSource): Promise<object> => ({ update: { staged: true } }));
  const startWorker = (): WorkerProcess => {
    let tell: (event: { message: unknown }) => void = () => {};
    return {
      onMessage: (listener) => {
        tell = listener;
        return () => {};
      },
      onExit: () => () => {},
      post: (source) => {
        void (async () => {
          const given = source as UpdateSource;
          sources.push({ ...given, files: (await readdir(given.folder)).sort() });
          tell({ message: await worker(given) });
        })();
      },
      kill: () => {},
    };
  };
  const log: string[] = [];
  const onReady = vi.fn();
  const applyOnExit = vi.fn();
  const updater = createUpdater({
    feed,
    publicKey: keys.publicKey,
    log: (line) => log.push(line),
    onReady,
    onDownload: (version) => log.push(`downloading ${version}`),
    app: { folder: '/app', userData, startWorker },
    updates: { installedVersion: () => '1.0.0', applyOnExit },
  });
  return { updater, publish, feed, userData, sources, worker, log, onReady, applyOnExit };
}

test('a newer release is verified, staged and applied on exit', async () => {
  const { updater, log, sources, onReady, applyOnExit, userData } = await setUp([
    ['Full', '1.1.0'],
    ['Full', '1.2.0'],
  ]);
  expect(await Promise.all([updater.check(), updater.check()])).toEqual(['ready', 'ready']);
  const folder = join(userData, 'updates/feed');
  const files = ['releases.stable.json', 'varnok-1.2.0-full.nupkg'];
  expect(sources).toEqual([{ folder, channel: 'stable', allowDowngrade: false, maximumDeltas: 0, files }]);
  const { Assets } = JSON.parse(await readFile(join(folder, 'releases.stable.json'), 'utf8'));
  expect(Assets).toHaveLength(1);
  expect(onReady.mock.calls).toEqual([['1.2.0']]);
  updater.applyOnExit(true);
  expect(applyOnExit).toHaveBeenCalledWith(expect.objectContaining({ folder }), { staged: true }, true);
  expect(await updater.check()).toBe('current');
  expect(log).toEqual(['downloading 1.2.0', 'update 1.0.0 -> 1.2.0 ready (full package)', 'up to date (1.0.0)']);
});

test('deltas go first, the full package when they fail', async () => {
  const releases: Release[] = [
    ['Full', '1.1.0'],
    ['Delta', '1.1.0'],
    ['Full', '1.2.0'],
    ['Delta', '1.2.0'],
  ];
  const { updater, worker, sources, log } = await setUp(releases);
  worker.mockResolvedValueOnce({ error: 'a file was changed' });
  expect(await updater.check()).toBe('ready');
  expect(sources.map(({ maximumDeltas, files }) => [maximumDeltas, files.length])).toEqual([
    [10, 3],
    [0, 2],
  ]);
  expect(log[1]).toBe('delta update failed, using the full package: a file was changed');
});

test.each<[string, Release[]]>([
  [
    'a delta without its full package',
    [
      ['Delta', '1.1.0'],
      ['Full', '1.2.0'],
      ['Delta', '1.2.0'],
    ],
  ],
  [
    'eleven deltas',
    [
      ['Full', '1.2.0'],
      ...Array.from({ length: 11 }, (_, i) => [`1.1.${i}`] as const).flatMap(([v]): Release[] => [
        ['Full', v],
        ['Delta', v],
      ]),
    ],
  ],
])('%s: the full package alone', async (_, releases) => {
  const { updater, sources } = await setUp(releases);
  expect(await updater.check()).toBe('ready');
  expect(sources.map(({ maximumDeltas }) => maximumDeltas)).toEqual([0]);
});

test.each<[string, object, string]>([
  ['an older version', { version: '0.9.0' }, 'current'],
  ['the running version', { version: '1.0.0', rollback: true }, 'current'],
  ['a rollback', { version: '0.9.0', rollback: true }, 'ready'],
])('%s', async (_, manifest, result) => {
  const { updater, sources, log } = await setUp([['Full', '0.9.0']], manifest);
  expect(await updater.check()).toBe(result);
  expect(sources.map(({ allowDowngrade }) => allowDowngrade)).toEqual(result === 'ready' ? [true] : []);
  if (result === 'ready') expect(log.at(-1)).toBe('rollback 1.0.0 -> 0.9.0 ready (full package)');
});

/** Changes one byte of a file in the feed. */
async function damage(file: string) {
  const bytes = await readFile(file);
  bytes[bytes.length - 3] = Number(bytes[bytes.length - 3]) ^ 1;
  await writeFile(file, bytes);
}
const stranger = generateKeyPairSync('rsa', { modulusLength: 2048 }).privateKey.export({
  type: 'pkcs8',
  format: 'pem',
});

type Feed = Awaited<ReturnType<typeof setUp>>;
test.each<[string, (feed: Feed) => Promise<unknown>, string]>([
  [
    'no signature',
    ({ feed }) => writeFile(join(feed, 'varnok-desktop.json.sig'), ''),
    'Update manifest signature is invalid',
  ],
  ['a foreign signature', ({ publish }) => publish({}, String(stranger)), 'Update manifest signature is invalid'],
  [
    'a manifest one byte off',
    ({ feed }) => damage(join(feed, 'varnok-desktop.json')),
    'Update manifest signature is invalid',
  ],
  ['another system', ({ publish }) => publish({ platform: 'amiga' }), 'Update manifest is not for this app'],
  [
    'a path for a feed',
    ({ publish }) => publish({ feed: { file: '../releases.stable.json' } }),
    'Update manifest feed is invalid',
  ],
  ['an expired manifest', ({ publish }) => publish({ expiresAt: time(-1) }), 'Update manifest has expired'],
  [
    'a manifest from the future',
    ({ publish }) => publish({ publishedAt: time(11 * 60_000) }),
    'Update manifest has expired',
  ],
  ['a manifest without a date', ({ publish }) => publish({ publishedAt: null }), 'Update manifest has expired'],
  [
    'a feed one byte off',
    ({ feed }) => damage(join(feed, 'releases.stable.json')),
    'Update feed does not match the signed manifest',
  ],
  ['a missing package', ({ publish }) => publish({ version: '1.3.0' }), 'Update package is missing from the feed'],
  [
    'a package one byte off',
    ({ feed }) => damage(join(feed, 'varnok-1.2.0-full.nupkg')),
    'Update package varnok-1.2.0-full.nupkg does not match the feed',
  ],
  [
    'a package too long',
    ({ feed }) => writeFile(join(feed, 'varnok-1.2.0-full.nupkg'), 'Full 1.2.0!'),
    'Update package varnok-1.2.0-full.nupkg does not match the feed',
  ],
  [
    'a silent installer',
    async ({ worker }) => worker.mockResolvedValueOnce({ error: 'No space left' }),
    'No space left',
  ],
])('%s stages nothing', async (_, change, message) => {
  const set = await setUp([['Full', '1.2.0']]);
  await change(set);
  await expect(set.updater.check()).rejects.toThrow(message);
  expect([set.updater.ready, set.onReady.mock.calls]).toEqual([undefined, []]);
  expect(await readdir(join(set.userData, 'updates')).catch(() => [])).toEqual([]);
});

test('a manifest from before the last update is refused, also by the next run', async () => {
  const { updater, publish } = await setUp([['Full', '1.2.0']]);
  await updater.check();
  await publish({ publishedAt: time(-HOUR) });
  await expect(updater.check()).rejects.toThrow('Update manifest is older than one already seen');
});

test('nine minutes ahead is a matter of clocks', () => {
  const manifest = {
    schema: 1,
    platform: 'linux',
    version: '1.0.0',
    feed: { file: 'releases.stable.json', sha256: digest(Buffer.alloc(0)), size: 0 },
    publishedAt: time(9 * 60_000),
    expiresAt: time(HOUR),
  };
  const raw = Buffer.from(JSON.stringify(manifest));
  const read = readManifest(raw, sign('sha256', raw, keys.privateKey), keys.publicKey, Date.now(), 'linux');
  expect(read).toEqual({ ...manifest, rollback: false });
});

test('without a key nothing is asked', async () => {
  const updates = { installedVersion: () => '1.0.0', applyOnExit: () => {} };
  const app = { folder: '', userData: '', startWorker: vi.fn() };
  const silent = { log: () => {}, onReady: () => {}, onDownload: () => {} };
  const updater = createUpdater({ feed: '/nowhere', publicKey: undefined, app, updates, ...silent });
  expect(await updater.check()).toBe('disabled');
});
