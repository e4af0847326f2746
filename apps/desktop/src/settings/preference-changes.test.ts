import { expect, test, vi } from 'vitest';
import { defaultPreferences, readPreferences } from '../shared/preferences';
import { changePreferences } from './preference-changes';

test.each([
  [{ appshots: { sound: false } }, 1, 0],
  [{ appshots: { sound: true } }, 0, 0],
  [{ computerAuto: false }, 0, 1],
  [{ startIn: 'code' }, 0, 0],
  [undefined, 0, 0],
])('%o', async (change, appshots, computer) => {
  let current = defaultPreferences();
  const settings = {
    preferences: () => current,
    setPreferences: async (value: unknown) => {
      current = readPreferences(value, current);
      return current;
    },
  };
  const effects = { applyAppshots: vi.fn(), stopComputer: vi.fn() };
  expect(await changePreferences(change, settings, effects)).toEqual(current);
  expect(effects.applyAppshots).toHaveBeenCalledTimes(appshots);
  expect(effects.stopComputer).toHaveBeenCalledTimes(computer);
});
