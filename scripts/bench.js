import { join } from 'node:path';
import { root, setUp } from './set-up.js';

/** Measures what the application promises; with names, only those measurements. */
await setUp();
// Not before the packages are installed.
const { createServer } = await import('vite');
const { aliases } = await import('./aliases.js');
const { pageScript } = await import('./page-script.js');
// Loads TypeScript, also what is imported only when it is needed.
const loader = await createServer({
  configFile: false,
  root,
  logLevel: 'warn',
  resolve: { alias: aliases },
  plugins: [pageScript()],
  optimizeDeps: { noDiscovery: true },
  server: { middlewareMode: true, watch: null, ws: false },
});
const { measureAll } = await loader.ssrLoadModule(join(root, 'bench/index.ts'));
await measureAll(process.argv.slice(2));
process.exit(0);
