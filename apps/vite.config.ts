import { resolve } from 'node:path';
import { defineConfig } from 'vite';
import { aliases } from '../scripts/aliases.js';
import { pageScript } from '../scripts/page-script.js';

const at = (path: string) => resolve(import.meta.dirname, path);

/** The programs that run in Node.js: the shell with its worker, and the local ones beside it. */
export default defineConfig({
  root: import.meta.dirname,
  publicDir: false,
  resolve: { alias: aliases },
  plugins: [pageScript()],
  build: {
    ssr: true,
    target: 'node20',
    outDir: at('../dist/programs'),
    emptyOutDir: true,
    sourcemap: true,
    rolldownOptions: {
      checks: { bundlerTimings: false },
      input: {
        desktop: at('desktop/src/main.ts'),
        'update-worker': at('desktop/src/updates/update-worker.ts'),
        core: at('core/src/entry.ts'),
        code: at('code-cli/src/entry.ts'),
        service: at('service/src/main.ts'),
        'document-reader': at('service/src/files/document-reader.ts'),
      },
      output: { entryFileNames: '[name].js', chunkFileNames: 'shared/[name]-[hash].js' },
    },
  },
});
