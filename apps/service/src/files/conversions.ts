import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { access, constants, copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { ConversionStatus } from '@varnok/desktop/shared/service-records';
import type { Database } from '../database';
import type { FileRow } from './file-records';
import type { StoredFiles } from './stored-files';

/** Kinds that are shown as PDF. */
const KINDS = new Set(['docx', 'pptx', 'rtf']);
const PROGRAMS = ['soffice', 'libreoffice'];
const LIMIT_MS = 60_000;
/** Or pictures that a document only links to would be asked for, also from programs of this computer. */
const SETTINGS = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
<item oor:path="/org.openoffice.Office.Common/Security/Scripting">
<prop oor:name="BlockUntrustedRefererLinks" oor:op="fuse"><value>true</value></prop>
</item>
</oor:items>
`;
const UNAVAILABLE = 'Preview is unavailable for this format. Download the file to open it.';

/** Turns office documents into PDF, by an office program of this computer. */
export interface Conversions {
  /** Begins one unless it is done or under way. */
  start(file: FileRow): Promise<ConversionStatus>;
  status(file: FileRow): ConversionStatus;
  close(): void;
}

export function createConversions(database: Database, stored: StoredFiles): Conversions {
  const queue = createSerialQueue();
  let running: ChildProcess | undefined;
  let isClosed = false;

  const status = ({ id }: Pick<FileRow, 'id'>): ConversionStatus => {
    const row = database.first<{ state: ConversionStatus['state']; error: string | null }>(
      'select state, error from conversions where file = ?',
      id,
    );
    if (!row) return { state: 'failed', error: UNAVAILABLE };
    return { state: row.state, ...(row.error ? { error: row.error } : {}) };
  };
  const note = (id: string, state: ConversionStatus['state'], error: string | null = null) => {
    // The file may have been deleted meanwhile.
    if (isClosed || !database.first('select 1 from files where id = ?', id)) return;
    database.run('insert or replace into conversions (file, state, error) values (?, ?, ?)', id, state, error);
  };

  async function convert(id: string, kind: string, program: string): Promise<void> {
    note(id, 'processing');
    const folder = await mkdtemp(join(tmpdir(), 'varnok-convert-'));
    try {
      const source = join(folder, `document.${kind}`);
      await copyFile(stored.path(id), source);
      // Another running office program would take the document over, with a profile of its own it can't.
      const profile = join(folder, 'profile');
      await mkdir(join(profile, 'user'), { recursive: true });
      await writeFile(join(profile, 'user/registrymodifications.xcu'), SETTINGS);
      const words = [
        `-env:UserInstallation=${pathToFileURL(profile).href}`,
        '--headless',
        '--norestore',
        '--convert-to',
        'pdf',
        '--outdir',
        folder,
      ];
      const child = spawn(program, [...words, source], { stdio: 'ignore', detached: true });
      running = child;
      const timer = setTimeout(() => end(child), LIMIT_MS);
      const [code] = await once(child, 'exit').finally(() => clearTimeout(timer));
      if (code !== 0) throw new Error(`The office program ended with ${code}.`);
      await stored.write(id, await readFile(join(folder, 'document.pdf')), 'pdf');
      note(id, 'ready');
    } catch (error) {
      if (!isClosed) console.error(error);
      note(id, 'failed', 'This document could not be converted. Download the file to open it.');
    } finally {
      running = undefined;
      await rm(folder, { recursive: true, force: true, maxRetries: 3 });
    }
  }

  const start = async ({ id, kind }: Pick<FileRow, 'id' | 'kind'>): Promise<ConversionStatus> => {
    const known = status({ id });
    if (known.state !== 'failed') return known;
    const program = KINDS.has(kind) ? await findProgram() : undefined;
    if (!program) return { state: 'failed', error: UNAVAILABLE };
    note(id, 'queued');
    void queue.run('', () => (isClosed ? undefined : convert(id, kind, program)));
    return { state: 'queued' };
  };

  // What the end of the service cut off begins again.
  const unfinished = database.all<{ id: string; kind: string }>(
    `select id, kind from files join conversions on file = id where state in ('queued', 'processing')`,
  );
  for (const file of unfinished) {
    note(file.id, 'failed', UNAVAILABLE);
    void start(file);
  }

  return {
    start,
    status,
    close() {
      isClosed = true;
      if (running) end(running);
    },
  };
}

/** Office programs start further ones. */
function end({ pid }: ChildProcess): void {
  try {
    if (pid) process.kill(-pid, 'SIGKILL');
  } catch {
    // It has just ended by itself.
  }
}

async function findProgram(): Promise<string | undefined> {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  for (const name of PROGRAMS) {
    for (const folder of folders) {
      const file = join(folder, name);
      const isThere = await access(file, constants.X_OK).then(
        () => true,
        () => false,
      );
      if (isThere) return file;
    }
  }
  return undefined;
}
