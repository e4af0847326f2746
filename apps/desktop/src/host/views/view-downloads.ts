import { constants, copyFile, link, mkdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, extname, join } from 'node:path';
import { errorCode } from '@varnok/common/error-code';
import type { DevToolsPipe } from '../chromium/devtools-pipe';
import type { Notice } from '../system/notices';

export interface DownloadOptions {
  /** Where files lie until they are complete. */
  staging: string;
  /** By default the user's own. */
  folder?: string;
  /** Whether this frame may begin one more. */
  mayBegin: (frameId: string) => boolean;
  notify: (notice: Notice, click: () => void) => void;
  show: (path: string) => void;
}

/** Files that pages send go to the user's download folder, under a name that is still free. */
export async function keepDownloads(devTools: DevToolsPipe, options: DownloadOptions): Promise<void> {
  const { staging, notify, show } = options;
  const names = new Map<string, string>();
  devTools.browser.on('Browser.downloadWillBegin', ({ frameId, guid, suggestedFilename }) => {
    if (options.mayBegin(frameId)) names.set(guid, suggestedFilename);
    else devTools.browser.send('Browser.cancelDownload', { guid }).catch(() => undefined);
  });
  devTools.browser.on('Browser.downloadProgress', ({ guid, state }) => {
    const name = names.get(guid);
    if (name === undefined || state === 'inProgress') return;
    names.delete(guid);
    void finish(join(staging, guid), name, state === 'completed');
  });
  async function finish(source: string, name: string, complete: boolean): Promise<void> {
    try {
      if (!complete) throw new Error('It broke off');
      const folder = options.folder ?? (await downloadFolder());
      await mkdir(folder, { recursive: true });
      const path = await keepAs(source, folder, name);
      notify({ title: 'Download finished', body: basename(path), silent: true }, () => show(path));
    } catch (error) {
      console.error('Could not keep a download', error);
      notify({ title: 'Download failed', body: safeName(name), silent: true }, () => undefined);
    } finally {
      await rm(source, { force: true });
    }
  }
  // Left there when the application ended in the middle.
  await rm(staging, { recursive: true, force: true });
  await mkdir(staging, { recursive: true, mode: 0o700 });
  await devTools.browser.send('Browser.setDownloadBehavior', {
    // With "allow" Chromium would write over files of the same name.
    behavior: 'allowAndName',
    downloadPath: staging,
    eventsEnabled: true,
  });
}

/** "report (1).pdf" when there is a "report.pdf"; answers the path. */
export async function keepAs(source: string, folder: string, wanted: string): Promise<string> {
  const name = safeName(wanted);
  const end = extname(name);
  for (let number = 0; ; number++) {
    const path = join(folder, number === 0 ? name : `${name.slice(0, name.length - end.length)} (${number})${end}`);
    try {
      await place(source, path);
      return path;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

/** Neither way writes over a file, also when one appears at this moment. */
async function place(source: string, path: string): Promise<void> {
  try {
    await link(source, path);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') throw error;
    // Another disk, or one that knows no links.
    await copyFile(source, path, constants.COPYFILE_EXCL);
  }
}

const LONGEST_NAME = 200;

/** The site chooses the name, so it names neither another folder nor a hidden file. */
function safeName(name: string): string {
  const plain = basename(name.replaceAll('\\', '/')).replace(/^[.\s]+/, '');
  const end = extname(plain).slice(0, 20);
  let stem = plain.slice(0, plain.length - end.length);
  while (Buffer.byteLength(stem) > LONGEST_NAME) stem = stem.slice(0, -1);
  return stem + end || 'download';
}

/** As the desktop has set it. */
async function downloadFolder(): Promise<string> {
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs');
  const text = await readFile(settings, 'utf8').catch(() => '');
  const chosen = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(text)?.[1]?.replace(/^\$HOME/, homedir());
  return chosen ?? join(homedir(), 'Downloads');
}
