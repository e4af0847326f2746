import { expect, test } from 'vitest';
import { startService } from '../../../tests/support/service';
import type { Engines } from './results/engines';

test.each<[string, Engines['search'], boolean]>([
  ['can be chosen where nobody could search', undefined, true],
  ['can’t where others search', async () => [], false],
])('a model without tools %s', async (_, search, tools) => {
  const entry = { id: 'plain', name: 'Plain', vision: false, tools: false };
  const models: Engines['models'] = { list: async () => [entry], async *reply() {} };
  const service = await startService({ engines: { models, search } });
  const answer = await service.ask('GET /api/chat/models');
  expect(await answer.json()).toMatchObject({ models: [{ id: 'plain', tools }], searchAvailable: true });
  await service.close();
});
