import { resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { aliases } from '../../scripts/aliases.js';
import { productFiles } from '../../scripts/product-files.js';
import { usedIcons } from '../../scripts/used-icons.js';
import { viewerAssets } from '../../scripts/viewer-assets.js';

const at = (path: string) => resolve(import.meta.dirname, path);

/** The interface: one page, its products as chunks of their own. */
export default defineConfig({
  root: import.meta.dirname,
  resolve: { alias: aliases },
  plugins: [usedIcons(), viewerAssets(), react(), productFiles()],
  build: {
    outDir: at('../../dist/page'),
    emptyOutDir: true,
    target: 'chrome120',
    // Older targets have `light-dark()` replaced by one choice for the whole page, and areas with a theme of their own lose it.
    cssTarget: 'chrome123',
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      // On a busy machine it would report its own plugins to whoever starts Varnok for the first time.
      checks: { bundlerTimings: false },
      input: { index: at('index.html'), startup: at('startup.ts') },
      output: { entryFileNames: ({ name }) => (name === 'startup' ? '[name].js' : 'assets/[name]-[hash].js') },
    },
  },
  // Workers keep their names at the root of the page's origin.
  worker: {
    format: 'es',
    rolldownOptions: { checks: { bundlerTimings: false }, output: { entryFileNames: '[name].js' } },
  },
});
