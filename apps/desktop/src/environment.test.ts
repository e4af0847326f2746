/*
 * Reads the environment before and after an application.json appears above the programs folder, to
 * show that an installation turns the developer switches off, and checks which service addresses
 * are refused.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test } from 'vitest';
import { readEnvironment } from './environment';

/**
 * The address must lose its path and query, and "soon" is no number, so the delay falls back to
 * 20,000 ms.
 */
const variables = {
  VARNOK_DESKTOP_API: 'https://service.example/path?x=1',
  VARNOK_DESKTOP_TOKEN: 'secret',
  VARNOK_DEVTOOLS_PORT: '9222',
  VARNOK_DESKTOP_UPDATE_DELAY_MS: 'soon',
};

test('an installed application has no switches for developers', async () => {
  const folder = await testFolder();
  const programs = join(folder, 'programs');
  await mkdir(programs);
  expect(readEnvironment(programs, variables)).toMatchObject({
    packaged: false,
    apiOrigin: 'https://service.example',
    updateDelay: 20_000,
    development: { token: 'secret', devToolsPort: 9222 },
  });
  await writeFile(join(folder, 'application.json'), '{"version": "4.5.6"}');
  expect(readEnvironment(programs, variables)).toMatchObject({ packaged: true, version: '4.5.6', development: {} });
});

// The first can't be parsed; the second can, but its origin is "null".
test.each(['service.example', 'file:///srv'])('the service address %s is refused in words', (address) => {
  expect(() => readEnvironment('/srv/programs', { VARNOK_DESKTOP_API: address })).toThrow(
    'VARNOK_DESKTOP_API must be a web address',
  );
});
