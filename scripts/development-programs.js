import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runnerImport } from 'vite';
import { root } from './set-up.js';

/**
 * Puts the account core and the Code release where a development build looks for
 * them. Both are small starters of the built programs.
 */
export async function makeDevelopmentPrograms() {
  const { module: versions } = await runnerImport(join(root, 'apps/common/src/code-versions.ts'));
  const system = `${process.platform === 'win32' ? 'windows' : process.platform}-${process.arch}`;
  const release = join(root, `artifacts/code-production/release-${versions.CODE_VERSION}`, system);
  write(
    join(release, 'resources/version.json'),
    JSON.stringify({ code: versions.CODE_VERSION, engine: versions.ENGINE_VERSION }),
  );
  write(join(release, 'resources/engine.json'), '{}');
  writeStarter(join(release, 'engine/vadizide'), 'code.js');
  writeStarter(join(root, 'crates/varnok-core/target/release/varnok-core'), 'core.js');
}

function writeStarter(file, program) {
  const words = [process.execPath, join(root, 'dist/programs', program)].map(quote).join(' ');
  write(file, `#!/bin/sh\nexec ${words} "$@"\n`);
  chmodSync(file, 0o755);
}

const quote = (word) => `'${word.replaceAll("'", "'\\''")}'`;

function write(file, text) {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}
