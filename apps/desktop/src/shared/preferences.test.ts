import { expect, test } from 'vitest';
import { defaultPreferences, readPreferences } from './preferences';

test('one bad field never discards the others', () => {
  const value = {
    startIn: 'code',
    confirmClose: 'no',
    notifications: { sound: true, chat: 1 },
    appshots: 7,
    codeAppearance: { textSize: 'large' },
  };
  const defaults = defaultPreferences();
  expect(readPreferences(value)).toEqual({
    ...defaults,
    startIn: 'code',
    notifications: { ...defaults.notifications, sound: true },
    codeAppearance: { ...defaults.codeAppearance, textSize: 'large' },
  });
  expect(readPreferences(null)).toEqual(defaults);
});

test('remembered applications: the first entry of an id decides, at most 100 stay', () => {
  const good = { id: 'window:a', name: 'A' };
  const read = (computerApps: unknown) => readPreferences({ computerApps }).computerApps;
  expect(
    read([
      { ...good, extra: 1 },
      { ...good, name: 'B' },
    ]),
  ).toEqual([good]);
  expect(read([{ id: 'window:a' }, good, null, { id: 'file:b', name: 'B' }])).toEqual([]);
  expect(read([{ id: `launch:${'x'.repeat(594)}`, name: 'long' }])).toEqual([]);
  const many = Array.from({ length: 101 }, (_, index) => ({ id: `launch:${index}`, name: 'app' }));
  expect(read(many)).toEqual(many.slice(0, 100));
});
