import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { startLocalService } from './local-service.js';
import { root, setUp } from './set-up.js';

/** The application while it is being written: the page loads again, and the programs start again, once rebuilt. */
await setUp({ build: false });
// Not before the packages are installed.
const { build } = await import('vite');
const { makeCanvasResources } = await import('./canvas-resources.js');
const { makeDevelopmentPrograms } = await import('./development-programs.js');

let shell;
await Promise.all([watch('ui/shell/vite.config.ts'), watch('apps/vite.config.ts', restart)]);
await makeCanvasResources();
await makeDevelopmentPrograms();
const service = await startLocalService(join(root, 'dist/programs'));
start();

/** Completes with the first good build; `rebuilt` is called after each later one. */
function watch(config, rebuilt = () => {}) {
  return new Promise((resolve) => {
    void build({ configFile: join(root, config), logLevel: 'warn', build: { watch: {} } }).then((watcher) => {
      let first = true;
      let failed = false;
      watcher.on('event', (event) => {
        if (event.code === 'START') failed = false;
        if (event.code === 'ERROR') {
          failed = true;
          console.error(event.error.message);
        }
        if (event.code !== 'END' || failed) return;
        if (first) resolve();
        else rebuilt();
        first = false;
      });
    });
  });
}

function start() {
  shell = spawn(process.execPath, [join(root, 'dist/programs/desktop.js'), ...process.argv.slice(2)], {
    stdio: 'inherit',
    env: { ...process.env, ...service.variables, VARNOK_LIVE_RELOAD: '1' },
  });
  const started = shell;
  shell.on('exit', (code) => {
    if (shell === started) process.exit(code ?? 1);
  });
}

async function restart() {
  const last = shell;
  // Its end is ours, not the user's.
  shell = undefined;
  if (!last) return;
  service.restart();
  last.kill();
  if (last.exitCode === null) await once(last, 'exit');
  start();
}

for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => (shell ? shell.kill(signal) : process.exit()));
