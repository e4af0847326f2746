import { join } from 'node:path';
import { build } from 'vite';
import { makeCanvasResources } from './canvas-resources.js';
import { makeDevelopmentPrograms } from './development-programs.js';
import { root } from './set-up.js';

/** Everything that ships, into `dist`: the page, the programs and what designs are made with. */
const logLevel = process.argv.includes('--verbose') ? 'info' : 'warn';
await build({ configFile: join(root, 'ui/shell/vite.config.ts'), logLevel });
await build({ configFile: join(root, 'apps/vite.config.ts'), logLevel });
await makeCanvasResources();
await makeDevelopmentPrograms();
