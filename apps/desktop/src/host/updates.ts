import { type ChildProcess, spawn } from 'node:child_process';
import { constants } from 'node:fs';
import { cp, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Updates } from './application-host';
import { readFeed } from './update-feed';
import { isInside, unpack } from './update-package';
import { compareVersions } from './versions';

/*
 * The application is one folder, started by its file `varnok`, and an update replaces it
 * as a whole. The new folder is made beside the old one (so the place must be writable
 * for the user) and takes its name once the application has ended.
 */

/** What `prepare` hands to `applyOnExit`, through the message of a worker. */
interface Prepared {
  version: string;
  folder: string;
}

/** Asks an installed application to take back what it has told the system; it then ends. */
const UNINSTALL = '--before-uninstall';

export interface HostUpdates extends Updates {
  /** The application was started only to be uninstalled. */
  readonly uninstalling: boolean;
}

export function createUpdates({ version, folder }: { version: string; folder: string }): HostUpdates {
  const next = `${folder}.next`;
  return {
    uninstalling: process.argv.includes(UNINSTALL),
    start(beforeUninstall) {
      if (process.argv.includes(UNINSTALL)) beforeUninstall();
    },
    installedVersion: () => version,
    async prepare(source) {
      const releases = readFeed(await readFile(join(source.folder, `releases.${source.channel}.json`)));
      const full = releases.find(({ Type }) => Type === 'Full');
      if (!full || !isWanted(full.Version, version, source.allowDowngrade)) return null;
      await rm(next, { recursive: true, force: true });
      try {
        const deltas = releases
          .filter(({ Type }) => Type === 'Delta')
          .sort((a, b) => compareVersions(a.Version, b.Version));
        if (source.maximumDeltas > 0 && deltas.length > 0 && deltas.length <= source.maximumDeltas) {
          // Copies share their blocks with the old files where the file system can do that.
          await cp(folder, next, { recursive: true, mode: constants.COPYFILE_FICLONE });
          let reached = version;
          for (const delta of deltas) {
            await applyDelta(join(source.folder, delta.FileName), next, reached);
            reached = delta.Version;
          }
        } else {
          await unpack(join(source.folder, full.FileName), next);
        }
        const made = await versionOf(next);
        if (made !== full.Version) throw new Error(`The update turned out as version ${made}`);
        return { version: full.Version, folder: next } satisfies Prepared;
      } catch (error) {
        // What failed may have filled the disk.
        await rm(next, { recursive: true, force: true });
        throw error;
      }
    },
    applyOnExit(_source, update, restart) {
      if (!('folder' in update) || update.folder !== next) throw new Error('This update was not prepared here');
      replaceAfterExit(folder, next, restart);
    },
  };
}

function isWanted(offered: string, installed: string, allowDowngrade: boolean): boolean {
  const difference = compareVersions(offered, installed);
  return difference > 0 || (difference < 0 && allowDowngrade);
}

async function applyDelta(archive: string, folder: string, version: string): Promise<void> {
  const listFile = join(folder, 'delta.json');
  await unpack(archive, folder);
  const list: unknown = JSON.parse(await readFile(listFile, 'utf8'));
  await rm(listFile);
  const { from, removed } = Object(list) as { from?: unknown; removed?: unknown };
  if (from !== version || !Array.isArray(removed)) throw new Error(`The delta is for version ${from}`);
  for (const name of removed.map(String)) {
    if (!isInside(name)) throw new Error(`The delta removes ${JSON.stringify(name)}`);
    await rm(join(folder, name), { force: true });
  }
}

async function versionOf(folder: string): Promise<string> {
  const value: unknown = JSON.parse(await readFile(join(folder, 'application.json'), 'utf8'));
  return String((Object(value) as { version?: unknown }).version);
}

/** Leaves a small process behind that notices our end by the closing of its input. */
export function replaceAfterExit(folder: string, next: string, restart: boolean): ChildProcess {
  const args = ['-e', `(${replaceFolder})()`, folder, next, restart ? join(folder, 'varnok') : ''];
  const child = spawn(process.execPath, args, {
    cwd: dirname(folder),
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  child.unref();
  // The pipe must stay open until we end, but not keep us from it.
  if (child.stdin && 'unref' in child.stdin && typeof child.stdin.unref === 'function') child.stdin.unref();
  return child;
}

/** Runs by itself, as text: it can use nothing from outside. */
function replaceFolder(): void {
  const { existsSync, renameSync, rmSync } = process.getBuiltinModule('node:fs');
  const { spawn } = process.getBuiltinModule('node:child_process');
  const [folder = '', next = '', start] = process.argv.slice(1);
  const old = `${folder}.old`;
  process.stdin.resume().on('close', () => {
    rmSync(old, { recursive: true, force: true });
    try {
      renameSync(folder, old);
      renameSync(next, folder);
    } catch {
      // Whatever stood in the way, the old version goes on.
      if (!existsSync(folder)) renameSync(old, folder);
    }
    if (start) spawn(start, [], { detached: true, stdio: 'ignore' }).unref();
    rmSync(old, { recursive: true, force: true });
  });
}
