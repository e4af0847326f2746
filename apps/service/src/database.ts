import { errorCode } from '@varnok/common/error-code';
import Libsql from 'libsql';
import { Refusal } from './http/answer';

export type Value = string | number | null;

/** One SQLite file. What a finished call wrote is on disk, also after a power cut. */
export interface Database {
  all<Row>(sql: string, ...values: Value[]): Row[];
  first<Row>(sql: string, ...values: Value[]): Row | undefined;
  insert(table: string, row: Readonly<Record<string, Value>>): void;
  update(table: string, id: string, fields: Readonly<Record<string, Value>>): void;
  /** Answers how many rows it changed. */
  run(sql: string, ...values: Value[]): number;
  /** All of the step or, when it throws, nothing. Steps within steps belong to the outermost one. */
  together<T>(step: () => T): T;
  /** The same for a step that deletes for good: no file of the database holds the words any more. */
  erase<T>(step: () => T): T;
  close(): void;
}

/** Each entry leads from one version of the file to the next. Never change one that was released. */
const VERSIONS = [
  `
  create table conversations (
    id text primary key,
    account text not null,
    title text not null,
    title_state text not null,
    temporary integer not null,
    -- Times are milliseconds since the epoch.
    expires_at integer,
    selection text,
    updated_at integer not null,
    -- From the first message on.
    listed integer not null default 0
  );
  create index conversation_list on conversations (account, updated_at desc) where listed = 1;
  create index expiring_conversations on conversations (expires_at) where expires_at is not null;

  create table messages (
    place integer primary key,
    id text not null unique,
    conversation text not null references conversations on delete cascade,
    pending integer not null,
    -- The whole message as the page reads it.
    record text not null
  );
  create index conversation_messages on messages (conversation, place);
  create index pending_messages on messages (pending) where pending = 1;

  create table sends (
    conversation text not null references conversations on delete cascade,
    key text not null,
    primary key (conversation, key)
  ) without rowid;

  -- Temporary chats and canvases that are over.
  create table ended (
    id text primary key,
    account text not null,
    ended_at integer not null
  ) without rowid;

  -- Uploads, and what was made or written for a conversation.
  create table files (
    id text primary key,
    account text not null,
    -- The conversation or Create session it belongs to; an upload may have none yet.
    owner text,
    -- "attachment", "generated", "video" or "file".
    reference text not null,
    name text not null,
    mime text not null,
    kind text not null,
    bytes integer not null,
    width integer,
    height integer,
    warning text,
    -- A message or node names it.
    used integer not null default 0,
    -- The same for all versions of one file.
    series text not null,
    created_at integer not null
  );
  create index files_of_owner on files (owner);
  create index files_of_account on files (account);
  create index file_versions on files (series);

  create table conversions (
    file text primary key references files on delete cascade,
    state text not null,
    error text
  ) without rowid;

  create table sessions (
    id text primary key,
    account text not null,
    title text not null,
    graph text not null,
    revision integer not null,
    temporary integer not null,
    expires_at integer,
    updated_at integer not null,
    -- Who wrote last, and the revision from which on nobody else did.
    writer text not null,
    writer_since integer not null
  );
  create index session_list on sessions (account, updated_at desc);
  create index expiring_sessions on sessions (expires_at) where expires_at is not null;

  create table runs (
    place integer primary key,
    session text not null references sessions on delete cascade,
    key text not null,
    pending integer not null,
    request text not null,
    -- The run as the page reads it.
    record text not null,
    unique (session, key)
  );
  create index pending_runs on runs (pending) where pending = 1;
  `,
];

/**
 * Files of older versions kept the words of deleted chats in their free space, until they are written anew. This
 * form, "incremental", which SQLite only gives to files that are new or written anew, tells that it was done.
 */
const WRITTEN_ANEW = 2;

class NoTables extends Error {
  override message = 'The database is empty, though it was in use.';
}

/** Whether a query failed because the file is damaged, or holds something else. Some damage shows only after a while. */
export function isDamage(error: unknown): boolean {
  if (error instanceof NoTables) return true;
  const isForeign = error instanceof Error && error.message.startsWith('no such table');
  return isForeign || /^SQLITE_(NOTADB|CORRUPT)/.test(errorCode(error) ?? '');
}

/** Unless it `mayBeNew`, a database without tables counts as damaged. */
export function openDatabase(file: string, mayBeNew = true): Database {
  const database = new Libsql(file);
  try {
    return prepareDatabase(database, mayBeNew);
  } catch (error) {
    database.close();
    throw error;
  }
}

function prepareDatabase(database: Libsql.Database, mayBeNew: boolean): Database {
  database.exec(`
    pragma auto_vacuum = ${WRITTEN_ANEW}; pragma secure_delete = on;
    pragma journal_mode = wal; pragma synchronous = full; pragma foreign_keys = on;
  `);
  const statements = new Map<string, Libsql.Statement>();
  const prepare = (sql: string) => {
    const known = statements.get(sql) ?? database.prepare(sql);
    statements.set(sql, known);
    return known;
  };
  const all = <Row>(sql: string, values: Value[]) => prepare(sql).all(values) as Row[];
  const together = <T>(step: () => T): T => {
    if (database.inTransaction) return step();
    database.exec('begin immediate');
    try {
      const result = step();
      database.exec('commit');
      return result;
    } catch (error) {
      // A full disk has undone the step already; to undo it again would fail, and hide the reason.
      if (database.inTransaction) database.exec('rollback');
      throw error;
    }
  };

  const [{ user_version: version } = { user_version: 0 }] = all<{ user_version: number }>('pragma user_version', []);
  if (version > VERSIONS.length) {
    throw new Refusal(503, 'Your chats were saved by a newer Varnok. Start that one, or update this one.');
  }
  if (version === 0 && !mayBeNew) throw new NoTables();
  for (const [index, step] of VERSIONS.entries()) {
    if (index < version) continue;
    together(() => database.exec(`${step}; pragma user_version = ${index + 1};`));
  }

  /** What was written or deleted is still in the log until it is emptied. */
  const emptyLog = () => {
    try {
      database.exec('pragma wal_checkpoint(truncate)');
    } catch {
      // Then with the next deletion, or at the end.
    }
  };
  const [{ auto_vacuum: form } = { auto_vacuum: 0 }] = all<{ auto_vacuum: number }>('pragma auto_vacuum', []);
  if (form !== WRITTEN_ANEW) {
    try {
      database.exec('vacuum');
    } catch (error) {
      // A full disk has no room for it, and what is damaged can still be read in part. The next start tries again.
      console.error(error);
    }
    emptyLog();
  }

  const run = (sql: string, values: Value[]) => prepare(sql).run(values).changes;
  return {
    all: (sql, ...values) => all(sql, values),
    first: <Row>(sql: string, ...values: Value[]) => all<Row>(sql, values)[0],
    insert(table, row) {
      const names = Object.keys(row);
      run(`insert into ${table} (${names.join()}) values (${names.map(() => '?').join()})`, Object.values(row));
    },
    update(table, id, fields) {
      const places = Object.keys(fields).map((name) => `${name} = ?`);
      run(`update ${table} set ${places.join()} where id = ?`, [...Object.values(fields), id]);
    },
    run: (sql, ...values) => run(sql, values),
    together,
    erase(step) {
      const result = together(step);
      emptyLog();
      return result;
    },
    close() {
      statements.clear();
      // The library leaves its log behind: who copies only the database would miss the newest chats.
      emptyLog();
      database.close();
    },
  };
}
