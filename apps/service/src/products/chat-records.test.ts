import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { openDatabase } from '../database';
import { createWatchers } from '../http/event-stream';
import { createChatRecords } from './chat-records';

test('a message that met a full disk is shown, and stored with the next one, unless it was changed since', () => {
  const database = openDatabase(':memory:');
  const records = createChatRecords(database, createWatchers(), () => 0);
  records.add({ id: 'c', account: 'a', title: '', temporary: 0, expires_at: null });
  const answer = (id: string, text: string): ChatMessage => ({
    id,
    role: 'assistant',
    parent_id: null,
    state: 'completed',
    text,
    attachments: [],
    sources: [],
  });
  for (const id of ['first', 'second']) records.addMessage('c', answer(id, ''));
  const limitPages = (most: number) => database.all(`pragma max_page_count = ${most}`);
  limitPages(1);
  const long = answer('first', 'A long answer. '.repeat(500));
  records.save('c', long);
  expect(records.messages('c')[0]).toEqual(long);
  const stored = () => database.all<{ record: string }>('select record from messages order by place');
  expect(stored()[0]?.record).not.toContain('long');
  limitPages(1000);
  records.save('c', answer('second', 'Short'));
  expect(stored().map(({ record }) => JSON.parse(record))).toEqual([long, answer('second', 'Short')]);

  limitPages(1);
  records.save('c', { ...long, text: long.text.repeat(9) });
  limitPages(1000);
  records.store('c', answer('first', 'Changed'));
  records.save('c', answer('second', 'Again'));
  expect(stored().map(({ record }) => JSON.parse(record).text)).toEqual(['Changed', 'Again']);
});
