/*
 * Checks that field paths create, replace and remove values without touching inherited members.
 */
import { expect, test } from 'vitest';
import { text } from '../testing/documents';
import { getNestedField, setNestedField } from './fields';

test('fields are read and written by path, through own members only', () => {
  const layer = text('a', { style: { fill: 'red' } });
  // The layer has no typography, so removing a colour from it must not leave an empty record
  // behind.
  expect(setNestedField(layer, 'typography.color', undefined)).toEqual(layer);
  expect(setNestedField(layer, 'style.fill', undefined)).toEqual({ ...layer, style: {} });
  expect(setNestedField(layer, 'typography.color', 'blue')).toEqual({ ...layer, typography: { color: 'blue' } });
  expect(getNestedField(layer, 'constructor.name')).toBeUndefined();
  setNestedField(layer, '__proto__.polluted', true);
  expect({}).not.toHaveProperty('polluted');
});
