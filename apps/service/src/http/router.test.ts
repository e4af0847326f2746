/*
 * Lets the disk appear full in two ways, as a failed write with the code ENOSPC and as a database
 * that may not grow, and expects the same answer to both over real HTTP.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { openDatabase } from '../database';
import { createRouter } from './router';

test('a full disk is named, whether a file or a step of the database met it', async () => {
  const database = openDatabase(':memory:');
  // Ends the loop below, which has no end of its own: rows of 3,000 characters soon fill so few
  // pages.
  database.all('pragma max_page_count = 40');
  const origin = 'http://varnok.test';
  const listener = createRouter({
    origin,
    open: {
      'GET /file': () => Promise.reject(Object.assign(new Error('write'), { code: 'ENOSPC' })),
      'GET /database': () =>
        database.together(() => {
          for (let id = 0; ; id++) database.insert('ended', { id, account: 'a'.repeat(3000), ended_at: 0 });
        }),
    },
    signedIn: {},
    callerOf: () => ({ account: '', session: '' }),
  });
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  for (const path of ['/file', '/database']) {
    const answer = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`);
    expect([answer.status, await answer.json()]).toEqual([
      507,
      { error: 'The disk is full. Free some space, then try again.' },
    ]);
  }
  // The rows inserted before the failure are gone too, as they belonged to the same step.
  expect(database.all('select * from ended')).toEqual([]);
  server.close();
  database.close();
});
