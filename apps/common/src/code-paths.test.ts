import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { codePaths } from './code-paths';

afterEach(() => vi.unstubAllEnvs());

test.each([
  ['', join(homedir(), '.varnok/code'), join(homedir(), '.varnok/skills')],
  ['/srv/code/', '/srv/code', '/srv/code/skills'],
  [join(homedir(), '.varnok/x/../code'), join(homedir(), '.varnok/code'), join(homedir(), '.varnok/skills')],
])('VARNOK_CODE_HOME "%s"', (value, root, skills) => {
  vi.stubEnv('VARNOK_CODE_HOME', value);
  expect(codePaths()).toMatchObject({ root, skills, releases: join(root, 'releases') });
});

test('a relative Code home is refused', () => {
  expect(() => codePaths('code')).toThrow('VARNOK_CODE_HOME must be an absolute path');
});
