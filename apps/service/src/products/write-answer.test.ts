import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ChatRequest } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import type { FileRow } from '../files/file-records';
import { DEFAULT_SELECTION } from './choose-model';
import type { AnswerWork, Workshop } from './produce-answer';
import { write } from './write-answer';

test.each([
  { context: 32_000, most: 99, seen: 8 },
  { context: 200_000, most: 99, seen: 12 },
  { context: 200_000, most: 8, seen: 8 },
])('a model knows which of twelve pictures it doesn’t see: %o', async ({ context, most, seen }) => {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-pictures-'));
  await writeFile(join(folder, 'picture'), 'png');
  const files = {
    find: (_: string, id: string) => ({ id, series: id, name: `${id}.png`, kind: 'image', mime: 'image/png' }),
    versions: (file: FileRow) => [file],
    stored: { path: () => join(folder, 'picture') },
  };
  const thread = [0, 4, 8].map((first) => {
    const attachments = [1, 2, 3, 4].map((at) => ({ id: String(first + at) }));
    return { id: String(first), role: 'user', text: 'Look', attachments, sources: [] } as unknown as ChatMessage;
  });

  let sent = '';
  const pictures = () => sent.match(/"image_url":\{/g)?.length ?? 0;
  async function* reply({ messages }: ChatRequest) {
    sent = JSON.stringify(messages);
    if (pictures() > most) throw new ModelError('Too many images', { type: 'provider.invalid-request', message: '' });
    yield { type: 'text', text: 'Seen' };
  }
  const models = { list: () => Promise.resolve([{ id: 'm', context, vision: true }]), reply };
  const answer = { text: '' };
  const show = (change: object) => Object.assign(answer, change);
  const work = { account: 'a', thread, answer, show, signal: new AbortController().signal };
  const workshop = { files, texts: {}, engines: { models } };
  await write(work as unknown as AnswerWork, workshop as unknown as Workshop, DEFAULT_SELECTION);
  await rm(folder, { recursive: true });

  expect(answer.text).toBe('Seen');
  expect(pictures()).toBe(seen);
  expect(sent.match(/a picture too far back for you to see/g) ?? []).toHaveLength(12 - seen);
  expect(sent).toContain('Picture “12.png”');
});
