import type { ModelProfile } from '@varnok/desktop/shared/code-records';
import { expect, test, vi } from 'vitest';
import { autoEffort, readEntry, serverModels } from './server-models';
import { serve } from './testing/serve';

test.each<[string[] | undefined, ModelProfile, string | undefined]>([
  [['none', 'low', 'medium', 'high', 'max'], 'savings', 'low'],
  [['none', 'low', 'medium', 'high', 'max'], 'power', 'high'],
  [['none', 'max'], 'balanced', 'none'],
  [['default'], 'balanced', undefined],
  [undefined, 'balanced', undefined],
  [undefined, 'savings', 'low'],
  [undefined, 'power', 'high'],
])('of the efforts %j, "%s" takes %s', (efforts, profile, effort) => {
  expect(autoEffort({ id: 'm', name: 'M', efforts }, profile)).toBe(effort);
});

test('a server that has just started is found, also after the clock was set back', async () => {
  let status = 503;
  const place = await serve((_, response) => {
    response.writeHead(status).end('{"data":[{"id":"m"}]}');
  });
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  try {
    const { list } = serverModels({ base: `${place}/v1`, silenceMs: 5000 });
    expect(await list()).toEqual([]);
    status = 200;
    vi.setSystemTime(Date.now() - 3_600_000);
    vi.advanceTimersByTime(11_000);
    expect(await list()).toMatchObject([{ id: 'm' }]);
  } finally {
    vi.useRealTimers();
  }
});

test('a server that has other models after a while is asked for those', async () => {
  let model = 'old';
  const place = await serve((_, response) => {
    response.end(JSON.stringify({ data: [{ id: model }] }));
  });
  vi.useFakeTimers({ toFake: ['performance'] });
  try {
    const { list } = serverModels({ base: `${place}/v1`, silenceMs: 5000 });
    await list();
    model = 'new';
    vi.advanceTimersByTime(3_600_000);
    // The menu and a message may ask at once.
    expect(await Promise.all([list(), list()])).toMatchObject([[{ id: 'new' }], [{ id: 'new' }]]);
  } finally {
    vi.useRealTimers();
  }
});

test.each<[string, object, object | undefined]>([
  ['an id alone', {}, { name: 'm', vision: true, tools: true }],
  [
    'all it can',
    {
      name: 'M',
      context_length: 8192,
      architecture: { input_modalities: ['text'] },
      supported_parameters: ['tools', 'reasoning'],
    },
    { name: 'M', vision: false, tools: true, context: 8192, efforts: ['low', 'medium', 'high'] },
  ],
  [
    'what it lacks',
    { architecture: {}, capabilities: { vision: false, function_calling: false } },
    { name: 'm', vision: false, tools: false },
  ],
])('a server that tells %s of a model', (_, row, expected) => {
  expect(readEntry({ id: 'm', ...row })).toEqual([{ id: 'm', ...expected }]);
});

test.each([
  ['an-image-2', {}, false],
  ['painter', { architecture: { output_modalities: ['image'] } }, false],
  ['image-and-words', { architecture: { output_modalities: ['text', 'image'] } }, true],
])('“%s” chats only if it writes', (id, row, expected) => {
  expect(readEntry({ id, ...row })).toHaveLength(expected ? 1 : 0);
});
