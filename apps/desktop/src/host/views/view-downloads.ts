import { constants, copyFile, link, mkdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, extname, join } from 'node:path';
import { errorCode } from '@varnok/common/error-code';
import type { Download } from '../application-host';
import type { DevToolsPipe } from '../chromium/devtools-pipe';
import type { Notice } from '../system/notices';

export interface DownloadOptions {
  /** Where files lie until they are complete. */
  staging: string;
  /** By default the user's own. */
  folder?: string;
  /** Answers whom to tell how it ends, or nothing where this frame may begin no more. */
  begin: (frameId: string) => ((download: Download) => void) | undefined;
  notify: (notice: Notice, click: () => void) => void;
  show: (path: string) => void;
}

/** Files that pages send go to the user's download folder, under a name that is still free. */
export async function keepDownloads(devTools: DevToolsPipe, options: DownloadOptions): Promise<void> {
  const { staging, notify, show } = options;
  const begun = new Map<string, { name: string; tell: (download: Download) => void }>();
  devTools.browser.on('Browser.downloadWillBegin', ({ frameId, guid, suggestedFilename }) => {
    const tell = options.begin(frameId);
    if (tell) begun.set(guid, { name: suggestedFilename, tell });
    else devTools.browser.send('Browser.cancelDownload', { guid }).catch(() => undefined);
  });
  devTools.browser.on('Browser.downloadProgress', ({ guid, state }) => {
    const download = begun.get(guid);
    if (!download || state === 'inProgress') return;
    begun.delete(guid);
    void finish(join(staging, guid), download.name, state === 'completed').then(download.tell);
  });
  async function finish(source: string, wanted: string, complete: boolean): Promise<Download> {
    try {
      if (!complete) throw new Error('It broke off');
      const folder = options.folder ?? (await downloadFolder());
      await mkdir(folder, { recursive: true });
      const path = await keepAs(source, folder, wanted);
      const name = basename(path);
      notify({ title: 'Download finished', body: name, silent: true }, () => show(path));
      return { name, path };
    } catch (error) {
      console.error('Could not keep a download', error);
      const name = safeName(wanted);
      notify({ title: 'Download failed', body: name, silent: true }, () => undefined);
      return { name };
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
  const end = endOf(name);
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

/** In bytes, as file systems count them. */
const LONGEST_NAME = 200;
const LONGEST_END = 20;

/** What follows the last point; of a longer one it belongs to the name. */
function endOf(name: string): string {
  const end = extname(name);
  return Buffer.byteLength(end) <= LONGEST_END ? end : '';
}

/** The site chooses the name, so it names neither another folder nor a hidden file. */
function safeName(name: string): string {
  const plain = basename(name.replaceAll('\\', '/')).replace(/^[.\s]+/, '');
  const end = endOf(plain);
  let stem = plain.slice(0, plain.length - end.length);
  while (Buffer.byteLength(stem) > LONGEST_NAME) stem = stem.replace(/.$/su, '');
  return stem + end || 'download';
}

/** As the desktop has set it. */
async function downloadFolder(): Promise<string> {
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs');
  const text = await readFile(settings, 'utf8').catch(() => '');
  const chosen = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(text)?.[1]?.replace(/^\$HOME/, homedir());
  return chosen ?? join(homedir(), 'Downloads');
}
