import { expect, test } from 'vitest';
import { createModels } from './models';

test('Auto takes the preferred model, else the first that can work', async () => {
  const entries = [
    { id: 'a', name: 'A', unavailable: true },
    { id: 'b', name: 'B', tools: false },
    { id: 'c', name: 'C' },
  ];
  const source = { list: async () => entries, reply: async function* () {} };
  const auto = { kind: 'auto', profile: 'balanced' } as const;
  expect((await createModels(source, {}).choose(auto)).id).toBe('c');
  expect((await createModels(source, { preferred: 'x' }).choose(auto)).id).toBe('x');
  expect(await createModels(source, {}).choose({ kind: 'manual', id: 'a', effort: 'high' })).toMatchObject({
    id: 'a',
    effort: 'high',
  });
  // Chosen while a model server was connected.
  const gone = { kind: 'manual', id: 'elsewhere', effort: 'high' } as const;
  expect(await createModels({ ...source, onlyListed: true }, {}).choose(gone)).toMatchObject({
    id: 'c',
    effort: undefined,
  });
});
