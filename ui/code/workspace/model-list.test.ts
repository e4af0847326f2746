import type { ModelChoice, ModelEntry } from '@varnok/desktop/shared/code-records';
import { searchModels } from '@varnok/shell/models/model-groups';
import { expect, test } from 'vitest';
import { fitModelChoice, modelEfforts, modelGroups, tuningOf, unusableReason } from './model-list';

const model = (id: string, more: Partial<ModelEntry> = {}): ModelEntry => ({ id, name: id, tools: true, ...more });
const tuned = model('qwen3', { efforts: ['high', 'odd', 'low'], defaultEffort: 'high' });

test('families and the newest numbered models come first', () => {
  const models = ['zz-9', 'qwen3', 'gpt-5.2', 'openai-o3', 'claude-4', 'gpt-5.10'].map((id) => model(id));
  const groups = modelGroups(models);
  expect(groups.map(({ family, models: members }) => [family, members.map(({ id }) => id)])).toEqual([
    ['GPT', ['gpt-5.10', 'gpt-5.2', 'openai-o3']],
    ['Claude', ['claude-4']],
    ['Qwen', ['qwen3']],
    ['Other models', ['zz-9']],
  ]);
  expect(searchModels(groups, 'gpt', undefined)).toEqual(groups.slice(0, 1));
  expect(searchModels(groups, '', 'Qwen')).toEqual(groups.slice(2, 3));
  expect(searchModels(groups, 'claude', 'Qwen')).toEqual([]);
});

test.each<[string, Partial<ModelEntry>, string | undefined]>([
  ['first that it is unavailable', { unavailable: true, tools: false }, 'Unavailable'],
  ['then that it sees no images', { tools: false }, 'Does not support images'],
  ['then that it has no tools', { vision: true, tools: false }, 'Does not support tools'],
  ['nothing of a model that can do it', { vision: true }, undefined],
])('a draft with images says %s', (_, abilities, reason) => {
  expect(unusableReason(model('a', abilities), true)).toBe(reason);
});

test.each<[string, ModelChoice, ModelChoice]>([
  ['Auto stays', { kind: 'auto', profile: 'power' }, { kind: 'auto', profile: 'power' }],
  ['no effort becomes the default', { kind: 'manual', id: 'qwen3' }, { kind: 'manual', id: 'qwen3', effort: 'high' }],
  [
    'an unknown effort becomes the default',
    { kind: 'manual', id: 'qwen3', effort: 'max', profile: 'power' },
    { kind: 'manual', id: 'qwen3', effort: 'high', profile: 'power' },
  ],
  [
    'an unlisted model keeps all',
    { kind: 'manual', id: 'x', effort: 'max' },
    { kind: 'manual', id: 'x', effort: 'max' },
  ],
  [
    'a model without efforts too',
    { kind: 'manual', id: 'a', effort: 'max' },
    { kind: 'manual', id: 'a', effort: 'max' },
  ],
])('%s', (_, choice, fitted) => {
  expect(fitModelChoice(choice, [tuned, model('a')])).toEqual(fitted);
});

test('only known levels are offered, in their order, and two make a scale', () => {
  expect(modelEfforts(tuned)).toEqual(['low', 'high']);
  expect(tuningOf({ kind: 'manual', id: 'qwen3', effort: 'low' }, tuned)).toEqual({
    values: ['low', 'high'],
    value: 'low',
  });
  expect(tuningOf({ kind: 'manual', id: 'a', effort: 'low' }, model('a', { efforts: ['low'] }))).toBeUndefined();
});
