import { spawnSync } from 'node:child_process';
import { root, setUp } from './set-up.js';

/** Types, lint, format, then unit, browser and application tests. */
await setUp();
const steps = [
  ['tsc', []],
  ['oxlint', ['--type-aware', '--deny-warnings']],
  ['biome', ['check', '--error-on-warnings', '.']],
  ['vitest', ['run', ...process.argv.slice(2)]],
];
for (const [command, args] of steps) {
  console.log(`\n${[command, ...args].join(' ')}`);
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  if (status !== 0) process.exit(status ?? 1);
}
