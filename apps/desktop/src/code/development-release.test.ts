/*
 * Checks the order in which release folders are tried, by adding releases one at a time to a
 * temporary folder and repeating the same lookup. Each step builds on the ones before it.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { CODE_VERSION, ENGINE_VERSION } from '@varnok/common/code-versions';
import { testFolder } from '@varnok/common/test-folder';
import { afterEach, expect, test, vi } from 'vitest';
import { developmentRelease } from './development-release';

afterEach(() => vi.unstubAllEnvs());

/**
 * Writes the least that counts as a release. The engine's file has no `.exe`, which fits the
 * `linux` that the lookup is given.
 */
async function makeRelease(folder: string, version: object) {
  await mkdir(join(folder, 'resources'), { recursive: true });
  await mkdir(join(folder, 'engine'));
  await writeFile(join(folder, 'resources/version.json'), JSON.stringify(version));
  await writeFile(join(folder, 'resources/engine.json'), '{}');
  await writeFile(join(folder, 'engine/vadizide'), '');
}

test('the built release goes before the installed one; a chosen one stands alone', async () => {
  const home = await testFolder();
  const folder = join(home, 'dist');
  const built = join(home, `artifacts/code-production/release-${CODE_VERSION}/linux-${process.arch}`);
  const installed = join(home, 'code/releases', CODE_VERSION);
  vi.stubEnv('VARNOK_CODE_HOME', join(home, 'code'));
  // A function, so that `toThrow` can call it and each call reads disk and environment anew.
  const find = () => developmentRelease(folder, 'linux');
  expect(find).toThrow(
    `Varnok Code ${CODE_VERSION} (engine ${ENGINE_VERSION}) is missing, incomplete or incompatible at ${built} or ${installed}.`,
  );
  await makeRelease(installed, { code: CODE_VERSION, engine: ENGINE_VERSION });
  expect(find()).toBe(installed);
  await makeRelease(built, { code: CODE_VERSION, engine: ENGINE_VERSION });
  expect(find()).toBe(built);
  // The built and installed releases are still usable here, so the error proves that neither steps
  // in for a chosen one.
  await makeRelease(join(home, 'old'), { code: '0.1.0', engine: ENGINE_VERSION });
  vi.stubEnv('VARNOK_CODE_RELEASE', join(home, 'old'));
  expect(find).toThrow(`incompatible at ${join(home, 'old')} (VARNOK_CODE_RELEASE).`);
});
