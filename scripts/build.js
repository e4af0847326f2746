import { join } from 'node:path';
import { build } from 'vite';
import { makeDevelopmentPrograms } from './development-programs.js';
import { root } from './set-up.js';

/** Everything that ships, into `dist`: the page and the programs. */
const logLevel = process.argv.includes('--verbose') ? 'info' : 'warn';
await build({ configFile: join(root, 'ui/shell/vite.config.ts'), logLevel });
await build({ configFile: join(root, 'apps/vite.config.ts'), logLevel });
await makeDevelopmentPrograms();
