import { randomUUID } from 'node:crypto';
import type { Database } from '../database';
import { Refusal } from '../http/answer';
import type { Form, StoredFiles } from './stored-files';

export interface FileRow {
  id: string;
  account: string;
  /** Its conversation or Create session; an upload may wait for one. */
  owner: string | null;
  reference: 'attachment' | 'generated' | 'video' | 'file';
  name: string;
  mime: string;
  kind: string;
  bytes: number;
  width: number | null;
  height: number | null;
  warning: string | null;
  used: number;
  /** All versions of a file have the same. */
  series: string;
  created_at: number;
}
type Optional = 'owner' | 'width' | 'height' | 'warning' | 'used' | 'series';
export type NewFile = Omit<FileRow, 'id' | 'bytes' | 'created_at' | Optional> & Partial<Pick<FileRow, Optional>>;

export const UNUSED_DAYS = 30;
const DAY_MS = 24 * 3_600_000;

/** Uploads and results: a row each, and the bytes beside it. */
export interface FileRecords {
  readonly stored: StoredFiles;
  /** Stores the bytes, then their record; `warningOf` looks at the file in between. */
  add(
    file: NewFile,
    content: Uint8Array | string,
    forms?: Partial<Record<Form, Uint8Array>>,
    warningOf?: (file: FileRow) => Promise<string | undefined>,
  ): Promise<FileRow>;
  /** Nothing for files of other accounts. */
  find(account: string, id: string): FileRow | undefined;
  /** The same, for a request that can't go on without it. */
  get(account: string, id: string, reference?: string): FileRow;
  versions(file: FileRow): FileRow[];
  /** The newest file with this name that was written for a conversation. */
  named(account: string, owner: string, name: string): FileRow | undefined;
  /** Makes uploads part of a conversation or session; refuses those that are gone or belong to another one. */
  use(account: string, owner: string, ids: readonly string[]): FileRow[];
  /** Removes the rows in the running transaction and answers what then deletes the bytes. */
  drop(where: 'account' | 'owner', id: string, account: string): () => Promise<void>;
  remove(file: FileRow): Promise<void>;
  /** Removes what nobody needs any more. */
  sweep(): Promise<void>;
}

export function createFileRecords(database: Database, stored: StoredFiles, now: () => number): FileRecords {
  const find = (account: string, id: string) =>
    database.first<FileRow>('select * from files where id = ? and account = ?', id, account);
  const idsOf = (rows: readonly { id: string }[]) => rows.map(({ id }) => id);

  return {
    stored,
    find,
    async add(file, content, forms = {}, warningOf) {
      const id = randomUUID();
      const row: FileRow = {
        owner: null,
        width: null,
        height: null,
        warning: null,
        used: 0,
        series: id,
        ...file,
        id,
        bytes: Buffer.byteLength(content),
        created_at: now(),
      };
      try {
        await stored.write(id, content);
        for (const [form, bytes] of Object.entries(forms)) await stored.write(id, bytes, form as Form);
        row.warning = (await warningOf?.(row)) ?? row.warning;
        database.insert('files', { ...row });
      } catch (error) {
        // Nobody would find them, and a full disk needs their room.
        await stored.remove([id]);
        throw error;
      }
      return row;
    },
    get(account, id, reference) {
      const found = find(account, id);
      if (!found || (reference && found.reference !== reference)) {
        throw new Refusal(404, 'The file is unavailable.', 'NOT_FOUND');
      }
      return found;
    },
    versions: ({ series, account }) =>
      database.all<FileRow>('select * from files where series = ? and account = ? order by rowid', series, account),
    named: (account, owner, name) =>
      database.first<FileRow>(
        `select * from files where owner = ? and account = ? and name = ? and reference = 'file' order by rowid desc`,
        owner,
        account,
        name,
      ),
    use: (account, owner, ids) =>
      ids.map((id) => {
        const file = find(account, id);
        if (!file || (file.owner !== owner && file.used)) {
          throw new Refusal(400, 'An attachment is no longer available. Attach it again.');
        }
        database.update('files', id, { owner, used: 1 });
        return { ...file, owner, used: 1 };
      }),
    drop(where, id, account) {
      const rows = database.all<{ id: string }>(
        `delete from files where ${where} = ? and account = ? returning id`,
        id,
        account,
      );
      return () => stored.remove(idsOf(rows));
    },
    async remove({ id }) {
      database.erase(() => database.run('delete from files where id = ?', id));
      await stored.remove([id]);
    },
    async sweep() {
      const old = now() - UNUSED_DAYS * DAY_MS;
      const unused = database.erase(() =>
        database.all<{ id: string }>(
          `delete from files where reference = 'attachment' and used = 0 and created_at < ? returning id`,
          old,
        ),
      );
      await stored.remove(idsOf(unused));
      const known = new Set(idsOf(database.all<{ id: string }>('select id from files')));
      await stored.sweep((id) => known.has(id));
    },
  };
}
