import type { IncomingHttpHeaders } from 'node:http';
import type { Database } from '../database';
import { Refusal } from '../http/answer';
import { ENDED } from './chat-records';

const KEPT_MS = 30 * 24 * 3_600_000;
const ROUND_MS = 5000;

/** What is only kept for a while ends by itself, and is remembered as over: pages still hold its id. */
export interface Endings {
  has(id: string): boolean;
  /** The conversation that a request names in its headers; one that is over is refused. */
  named(headers: IncomingHttpHeaders): string | null;
  add(account: string, id: string): void;
  /** Ends the rows of this table once their time is over. */
  watch<Row>(table: 'conversations' | 'sessions', end: (row: Row) => Promise<void>): void;
  close(): void;
}

export function createEndings(database: Database, now: () => number): Endings {
  database.run('delete from ended where ended_at < ?', now() - KEPT_MS);
  const rounds: (() => void)[] = [];
  const timer = setInterval(() => {
    for (const round of rounds) round();
  }, ROUND_MS).unref();
  const has = (id: string) => database.first('select 1 from ended where id = ?', id) !== undefined;
  return {
    has,
    named(headers) {
      const id = headers['x-chat-conversation'];
      if (typeof id !== 'string' || !/^[\w-]{1,64}$/.test(id)) return null;
      if (has(id)) throw new Refusal(410, ENDED, 'ENDED');
      return id;
    },
    add: (account, id) =>
      void database.run('insert or replace into ended (id, account, ended_at) values (?, ?, ?)', id, account, now()),
    watch<Row>(table: 'conversations' | 'sessions', end: (row: Row) => Promise<void>) {
      const round = () => {
        for (const row of database.all<Row>(`select * from ${table} where expires_at <= ?`, now())) {
          end(row).catch((error: unknown) => console.error(error));
        }
      };
      rounds.push(round);
      round();
    },
    close: () => clearInterval(timer),
  };
}
