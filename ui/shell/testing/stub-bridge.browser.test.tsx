import { expect, test } from 'vitest';
import { code, desktop } from '../bridge';
import { bridge, raise } from './stub-bridge';

test('a component reaches the answers and events a test sets', async () => {
  const heard: unknown[] = [];
  bridge.code.call = async (method) => ({ method });
  const stop = code.onEvent((...values) => heard.push(values));
  raise(bridge.code.onEvent, 'focus', { id: 'a' });
  stop();
  raise(bridge.code.onEvent, 'focus', { id: 'b' });
  expect(desktop).toBe(bridge);
  expect(await code.call('models.catalog')).toEqual({ method: 'models.catalog' });
  expect(heard).toEqual([['focus', { id: 'a' }]]);
});
