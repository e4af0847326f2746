import type { FormField } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import { carriedOver } from './carried-answers';

const text = (key: string, more: Partial<FormField> = {}): FormField => ({ key, type: 'text', ...more });
const choice = (key: string, labels: string[], more: Partial<FormField> = {}): FormField => ({
  key,
  type: 'choice',
  options: labels.map((label) => ({ label, value: `${key} ${label}` })),
  ...more,
});
const date = choice('date', ['Monday', 'Friday'], { custom: true });
/** Friday, and the words. */
const typed = { answers: new Map([['date', 'date Friday']]), others: new Map([['date', 'after six']]) };
const written = (...keys: string[]) => ({ answers: new Map(keys.map((key) => [key, key])), others: new Map() });

test.each<[string, FormField[], Parameters<typeof carriedOver>[1], FormField[], object, object]>([
  [
    'to the same key, wherever it stands',
    [text('name'), text('why')],
    written('name', 'why'),
    [text('why'), text('name')],
    { name: 'name', why: 'why' },
    {},
  ],
  [
    'with a choice where the question reads the same',
    [date],
    typed,
    [date],
    { date: 'date Friday' },
    { date: 'after six' },
  ],
  [
    'without a choice, where that might mean something else',
    [date],
    typed,
    [choice('date', ['Friday', 'Sunday'])],
    {},
    { date: 'after six' },
  ],
  [
    'behind other words, where no field is left for them',
    [text('size'), text('name'), text('why')],
    written('size', 'name', 'why'),
    [choice('size', ['S', 'L']), text('name')],
    { name: 'name why' },
    { size: 'size' },
  ],
  [
    'nothing of what the agent had filled in',
    [text('name', { default: 'name' }), choice('day', ['Friday'], { default: 'day Friday' })],
    written('name'),
    [text('name', { default: 'shop' }), choice('day', ['Friday'])],
    { name: 'shop' },
    {},
  ],
  [
    'words to no number',
    [text('size')],
    written('size'),
    [text('size', { type: 'integer' }), text('b')],
    { b: 'size' },
    {},
  ],
])('what was entered goes %s', (_, before, entered, fields, answers, others) => {
  const carried = carriedOver(before, entered, fields);
  expect([Object.fromEntries(carried.answers), Object.fromEntries(carried.others)]).toEqual([answers, others]);
});
