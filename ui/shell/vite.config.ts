import { resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { aliases } from '../../scripts/aliases.js';
import { usedIcons } from '../../scripts/used-icons.js';

/** The interface: one page, its products as chunks of their own. */
export default defineConfig({
  root: import.meta.dirname,
  resolve: { alias: aliases },
  plugins: [usedIcons(), react()],
  build: {
    outDir: resolve(import.meta.dirname, '../../dist/page'),
    emptyOutDir: true,
    target: 'chrome120',
    chunkSizeWarningLimit: 1500,
  },
  worker: { format: 'es' },
});
