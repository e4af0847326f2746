import { appendFileSync, constants, existsSync, mkdirSync } from 'node:fs';
import { cp, mkdir, open, readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { saveJson } from '@varnok/common/atomic-file';
import { inGroups } from '@varnok/common/in-groups';
import { createSerialQueue } from '@varnok/common/serial-queue';
import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { type ChangedMessages, newSessionId, Session, type SessionChange, type SessionRecords } from './session';
import { commandsEnded } from './unsettled';

/*
 * A session is a folder: `log.jsonl` has one change a line and is only ever
 * added to, so that a kill at any moment costs at most the line being written;
 * `summary.json` repeats what the list of conversations shows, so that the list
 * needs no log; `files` holds contents of changed files by their hash.
 */

/** A row of the list, and what it takes to show it. */
export interface SessionSummary extends ConversationEntry {
  activityAt: number;
  parent?: string;
  archived?: true;
  unread?: true;
  /** A turn runs. After a start it tells that one was cut off. */
  working?: true;
}

export interface SessionStore {
  /** All sessions, subagents and archived ones too. */
  summaries(): SessionSummary[];
  summary(id: string): SessionSummary | undefined;
  /** Changes a row and waits until it is on disk. */
  update(id: string, change: Partial<SessionSummary>): Promise<void>;
  create(records: Omit<SessionRecords, 'id' | 'created' | 'queue' | 'stepsBack' | 'goal' | 'unguarded'>): Session;
  /** The session, read from disk when it isn't in memory. */
  open(id: string): Promise<Session>;
  /** The session when it is in memory. */
  loaded(id: string): Session | undefined;
  /** A copy with an id of its own, with the messages before `until` or all of them. */
  copy(id: string, title: string, until?: string): Promise<Session>;
  remove(id: string): Promise<void>;
  /** Where the session keeps contents of files. */
  filesFolder(id: string): string;
  /** Completes when everything is written. */
  settled(): Promise<void>;
}

const KEPT_MS = 15 * 60_000;
const READS_AT_ONCE = 64;

interface StoreOptions {
  /** The folder of all sessions. */
  root: string;
  changed: (session: Session, messages: ChangedMessages) => void;
  /** A session came from disk or is a copy; called before anyone else sees it. */
  opened: (session: Session) => void;
}

export async function createSessionStore({ root, changed, opened }: StoreOptions): Promise<SessionStore> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  const rows = new Map<string, SessionSummary>();
  const loaded = new Map<string, Session>();
  const opening = new Map<string, Promise<Session>>();
  const used = new Map<string, number>();
  const writes = createSerialQueue();
  const folderOf = (id: string) => join(root, id);

  const ids = (await readdir(root)).filter((name) => /^ses_[a-z0-9]+$/.test(name));
  const known = await inGroups(ids, READS_AT_ONCE, (id) => readSummary(folderOf(id), id));
  for (const row of known) if (row) rows.set(row.id, row);

  const save = (row: SessionSummary) => {
    rows.set(row.id, row);
    return writes.run(row.id, async () => {
      // Only the latest state matters; a removed session stays removed.
      if (rows.get(row.id) === row) await saveJson(join(folderOf(row.id), 'summary.json'), row);
    });
  };
  /** The row is only a copy of what the log tells, so a failed write costs nothing. */
  const saveLater = (row: SessionSummary) => void save(row).catch(() => {});

  const attach = (records: SessionRecords, lines: SessionChange[], torn: boolean): Session => {
    const file = join(folderOf(records.id), 'log.jsonl');
    let broken = torn;
    let described = JSON.stringify(describe(records));
    const log = (changes: SessionChange[]) => {
      // In one go, so that what the user has seen is on disk already.
      try {
        appendFileSync(file, `${broken ? '\n' : ''}${JSON.stringify(changes.length === 1 ? changes[0] : changes)}\n`);
        broken = false;
      } catch (error) {
        broken = true;
        throw error;
      }
    };
    const session = new Session(records, log, (_, messages) => {
      const now = JSON.stringify(describe(session.records));
      const row = rows.get(session.id);
      if (now !== described && row) saveLater({ ...row, ...describe(session.records) });
      described = now;
      changed(session, messages);
    });
    for (const line of lines) session.apply(line);
    loaded.set(session.id, session);
    used.set(session.id, Date.now());
    return session;
  };

  const make = (records: SessionRecords): Session => {
    mkdirSync(folderOf(records.id), { recursive: true, mode: 0o700 });
    const session = attach(records, [], false);
    session.keep({ set: records });
    saveLater({ ...describe(records), activityAt: records.created });
    return session;
  };

  const openSession = async (id: string): Promise<Session> => {
    used.set(id, Date.now());
    forgetOld();
    const known = loaded.get(id) ?? opening.get(id);
    if (known) return known;
    const reading = read(id).finally(() => opening.delete(id));
    opening.set(id, reading);
    return reading;
  };

  /** A long session takes much memory; one that rests can be read again. */
  const forgetOld = () => {
    for (const { id, live } of loaded.values()) {
      if (!live.working && Date.now() - (used.get(id) ?? 0) > KEPT_MS) loaded.delete(id);
    }
  };

  const remove = async (id: string) => {
    const session = loaded.get(id);
    rows.delete(id);
    loaded.delete(id);
    // What a command that was just stopped has changed is still being written there.
    if (session) await commandsEnded(session);
    await writes.run(id, () => rm(folderOf(id), { recursive: true, force: true }));
  };

  const read = async (id: string): Promise<Session> => {
    if (!rows.has(id)) throw new Error('This session no longer exists. Choose another one.');
    const { records, lines, torn } = await readLog(join(folderOf(id), 'log.jsonl'));
    if (!records) throw new Error('This session can’t be read. Its file is missing or damaged.');
    const session = attach(records, lines, torn);
    opened(session);
    return session;
  };

  return {
    summaries: () => [...rows.values()],
    summary: (id) => rows.get(id),
    async update(id, change) {
      const row = rows.get(id);
      if (row) await save({ ...row, ...change });
    },
    create: (given) =>
      make({ ...given, id: newSessionId(), created: Date.now(), queue: [], stepsBack: [], goal: null, unguarded: [] }),
    open: openSession,
    loaded: (id) => loaded.get(id),
    async copy(id, title, until) {
      const from = await openSession(id);
      // What was undone is no part of the copy, which can't redo it.
      const shown = from.visible();
      const end = until === undefined ? shown.length : shown.findIndex((each) => each.id === until);
      const messages = structuredClone(shown.slice(0, Math.max(0, end)));
      const turns = new Set(messages.map((message) => message.id));
      const session = make({
        ...structuredClone(from.records),
        id: newSessionId(),
        created: Date.now(),
        title,
        goal: null,
        queue: [],
        returned: undefined,
        stepsBack: [],
        commands: undefined,
        digest: from.records.digest && turns.has(from.records.digest.after) ? from.records.digest : undefined,
      });
      try {
        for (const message of messages) session.keep({ message });
        for (const file of from.changes) if (turns.has(file.turn)) session.keep({ file });
        for (const seen of from.seen) if (turns.has(seen.message)) session.keep({ seen });
        const files = join(folderOf(id), 'files');
        const options = { recursive: true, mode: constants.COPYFILE_FICLONE };
        if (existsSync(files)) await cp(files, join(folderOf(session.id), 'files'), options);
        // Its messages were sent to the original.
        const row = rows.get(session.id);
        if (row) saveLater({ ...row, lastMessage: '' });
        // What the original is still working on has ended for the copy.
        opened(session);
        return session;
      } catch (error) {
        await remove(session.id);
        throw error;
      }
    },
    remove,
    filesFolder: (id) => join(folderOf(id), 'files'),
    settled: () => writes.settled(),
  };
}

function describe(records: SessionRecords): Omit<SessionSummary, 'activityAt'> {
  const { id, directory, project, standalone, parent, title } = records;
  return {
    id,
    directory,
    ...(project ? { project } : {}),
    ...(standalone ? { standalone } : {}),
    ...(parent ? { parent } : {}),
    title,
  };
}

async function readSummary(folder: string, id: string): Promise<SessionSummary | undefined> {
  let known: SessionSummary | undefined;
  try {
    const row: unknown = JSON.parse(await readFile(join(folder, 'summary.json'), 'utf8'));
    if (isSummary(row) && row.id === id) known = row;
    // Right after the first message a kill leaves one without it, and whoever sends that again would begin another session.
    if (known?.lastMessage !== undefined || known?.parent) return known;
  } catch {
    // Killed before the first summary, or a damaged one: the log knows everything.
  }
  const { records, lines } = await readLog(join(folder, 'log.jsonl'));
  if (!records) return known;
  const sent = lines.findLast((line) => 'message' in line && line.message.type === 'user');
  const lastMessage = sent && 'message' in sent ? sent.message.id : '';
  if (known) {
    const row = { ...known, lastMessage };
    // Else every start would read the whole log again.
    await saveJson(join(folder, 'summary.json'), row).catch(() => {});
    return row;
  }
  // It may have a new name, or have moved to a worktree since.
  for (const line of lines) if ('set' in line) Object.assign(records, line.set);
  const activityAt = await stat(join(folder, 'log.jsonl')).then((log) => log.mtimeMs);
  return { ...describe(records), activityAt, lastMessage };
}

function isSummary(value: unknown): value is SessionSummary {
  if (typeof value !== 'object' || value === null) return false;
  return 'id' in value && 'directory' in value && 'activityAt' in value && typeof value.directory === 'string';
}

/** All readable lines; the last one may be torn by a kill. */
async function readLog(file: string): Promise<{ records?: SessionRecords; lines: SessionChange[]; torn: boolean }> {
  const lines: SessionChange[] = [];
  let records: SessionRecords | undefined;
  // Bytes, not one text: a long session with pictures is more than a text can hold.
  const bytes = await readWhole(file).catch(() => Buffer.alloc(0));
  for (let start = 0, end = 0; start < bytes.length; start = end + 1) {
    end = bytes.indexOf(10, start);
    if (end < 0) end = bytes.length;
    let line: SessionChange | SessionChange[];
    try {
      line = JSON.parse(bytes.toString('utf8', start, end));
    } catch {
      continue;
    }
    for (const change of Array.isArray(line) ? line : [line]) {
      if (typeof change !== 'object' || change === null) continue;
      // The first one makes the session.
      if (records) lines.push(change);
      else if ('set' in change && change.set.id) records = change.set as SessionRecords;
    }
  }
  return { records, lines, torn: bytes.length > 0 && bytes.at(-1) !== 10 };
}

/** In one piece, which takes a fraction of the time that Node's own many small reads take. */
async function readWhole(path: string): Promise<Buffer> {
  const file = await open(path, 'r');
  try {
    const { size } = await file.stat();
    const bytes = Buffer.allocUnsafe(size);
    let length = 0;
    for (let read = -1; length < size && read !== 0; length += read) {
      read = (await file.read(bytes, length, size - length, length)).bytesRead;
    }
    return bytes.subarray(0, length);
  } finally {
    await file.close();
  }
}
