import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { saveJson } from '@varnok/common/atomic-file';
import type { Application, UpdateSource, Updates } from '../host/application-host';
import { type FeedEntry, readFeed } from '../host/update-feed';
import { compareVersions } from '../host/versions';
import { isRecord, messageOf } from '../shared/values';
import { downloadInWorker } from './download-in-worker';
import { fetchBytes, prepareFeed, sha256 } from './feed';
import { MANIFEST_FILE, readManifest, SIGNATURE_FILE, type UpdateManifest, updatePlatform } from './manifest';

export interface UpdaterOptions {
  /** Address or local folder of the feed. */
  feed: string;
  /** Without a key there are no updates. */
  publicKey: string | undefined;
  log: (line: string) => void;
  onReady: (version: string) => void;
  onDownload: (version: string) => void;
  app: Pick<Application, 'folder' | 'userData' | 'startWorker'>;
  updates: Pick<Updates, 'installedVersion' | 'applyOnExit'>;
}
export interface Updater {
  /** Finds, verifies and prepares an update; a second call shares the running one. */
  check(): Promise<'disabled' | 'current' | 'ready'>;
  /** Version of the prepared update. */
  readonly ready: string | undefined;
  /** The prepared update takes effect once the application has exited. */
  applyOnExit(restart: boolean): void;
}

interface Prepared {
  version: string;
  source: UpdateSource;
  update: object;
}

/** In bytes; real ones have a few hundred. */
const LONGEST_MANIFEST = 64 * 1024;
/** Beyond this a full package is smaller than the way there. */
const MOST_DELTAS = 10;

export function createUpdater(options: UpdaterOptions): Updater {
  const { feed: base, publicKey, log, onReady, onDownload, app, updates } = options;
  const folder = join(app.userData, 'updates/feed');
  const lastSeen = join(app.userData, 'updates/last-manifest.json');
  let prepared: Prepared | undefined;
  let running: Promise<'disabled' | 'current' | 'ready'> | undefined;

  async function fetchManifest(key: string): Promise<UpdateManifest> {
    const raw = await fetchBytes(base, MANIFEST_FILE, LONGEST_MANIFEST);
    const signature = await fetchBytes(base, SIGNATURE_FILE, LONGEST_MANIFEST);
    const manifest = readManifest(raw, signature, key, Date.now(), updatePlatform());
    if (Date.parse(manifest.publishedAt) < (await lastPublication(lastSeen))) {
      throw new Error('Update manifest is older than one already seen');
    }
    return manifest;
  }

  async function fetchFeed({ feed }: UpdateManifest): Promise<FeedEntry[]> {
    const raw = await fetchBytes(base, feed.file, feed.size);
    if (raw.byteLength !== feed.size || sha256(raw) !== feed.sha256) {
      throw new Error('Update feed does not match the signed manifest');
    }
    return readFeed(raw);
  }

  /** Fetches the wanted packages and has the installer work on them. */
  async function stage(
    { feed, rollback }: UpdateManifest,
    wanted: readonly FeedEntry[],
    listed: readonly FeedEntry[],
    maximumDeltas: number,
  ): Promise<{ source: UpdateSource; update: object | null }> {
    const channel = feed.file.slice('releases.'.length, -'.json'.length);
    const source = { folder, channel, allowDowngrade: rollback, maximumDeltas };
    try {
      await prepareFeed(folder, { base, file: feed.file }, wanted, listed);
      return { source, update: await downloadInWorker(app, join(app.folder, 'programs/update-worker.js'), source) };
    } catch (error) {
      // Packages are large, and what failed may have filled the disk.
      await rm(folder, { recursive: true, force: true });
      throw error;
    }
  }

  async function find(key: string): Promise<'current' | 'ready'> {
    const current = updates.installedVersion();
    const manifest = await fetchManifest(key);
    const { version, rollback, publishedAt } = manifest;
    const order = compareVersions(version, current);
    if (order === 0 || (order < 0 && !rollback) || version === prepared?.version) {
      log(`up to date (${current})`);
      return 'current';
    }
    onDownload(version);
    const entries = await fetchFeed(manifest);
    const full = entries.find((entry) => entry.Type === 'Full' && entry.Version === version);
    if (!full) throw new Error('Update package is missing from the feed');

    const staged = await stageBest(manifest, full, deltaChain(entries, current, version));
    if (!staged.update) {
      log('verified feed offers no update');
      return 'current';
    }
    await saveJson(lastSeen, { publishedAt, version });
    prepared = { version, source: staged.source, update: staged.update };
    onReady(version);
    log(`${order < 0 ? 'rollback' : 'update'} ${current} -> ${version} ready (${staged.how})`);
    return 'ready';
  }

  async function stageBest(manifest: UpdateManifest, full: FeedEntry, deltas: readonly FeedEntry[]) {
    if (deltas.length > 0) {
      try {
        return { ...(await stage(manifest, deltas, [...deltas, full], MOST_DELTAS)), how: 'delta' };
      } catch (error) {
        log(`delta update failed, using the full package: ${messageOf(error)}`);
      }
    }
    return { ...(await stage(manifest, [full], [full], 0)), how: 'full package' };
  }

  return {
    async check() {
      if (!publicKey) return 'disabled';
      running ??= find(publicKey).finally(() => {
        running = undefined;
      });
      return running;
    },
    get ready() {
      return prepared?.version;
    },
    applyOnExit(restart) {
      if (prepared) updates.applyOnExit(prepared.source, prepared.update, restart);
    },
  };
}

/** The deltas that lead from one version to a newer one, or none when the way is long or broken. */
function deltaChain(entries: readonly FeedEntry[], from: string, to: string): FeedEntry[] {
  const hasFull = ({ Version }: FeedEntry) =>
    entries.some((entry) => entry.Type === 'Full' && entry.Version === Version);
  const deltas = entries.filter(
    ({ Type, Version }) => Type === 'Delta' && compareVersions(Version, from) > 0 && compareVersions(Version, to) <= 0,
  );
  return deltas.length <= MOST_DELTAS && deltas.every(hasFull) ? deltas : [];
}

/** When the last manifest that led to an update was published. */
async function lastPublication(file: string): Promise<number> {
  try {
    const value: unknown = JSON.parse(await readFile(file, 'utf8'));
    return (isRecord(value) && Date.parse(String(value.publishedAt))) || 0;
  } catch {
    return 0;
  }
}

/** The feed of this system unless a setting names another one. */
export function updateFeed(setting: string | undefined): string {
  if (setting) return setting;
  return `https://releases.varnok.app/releases/desktop/stable/${process.platform === 'darwin' ? 'osx/' : ''}`;
}
