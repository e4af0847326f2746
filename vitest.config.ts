import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { aliases } from './scripts/aliases.js';
import { chromiumPath } from './scripts/chromium.js';
import { pageScript } from './scripts/page-script.js';
import { viewerAssets } from './scripts/viewer-assets.js';

const resolve = { alias: aliases };
/** Programs that serve pages import style sheets as texts; others are not looked at. */
const css = { include: [/\?raw$/] };

/** For machines under load: what is awaited usually comes at once, and only a fault waits so long. */
const patience = { testTimeout: 300_000, hookTimeout: 300_000, expect: { poll: { timeout: 60_000 } } };
const globalSetup = 'tests/support/new-computer.ts';

/** Unit tests in Node, component tests in a real browser, then tests that drive the whole application. */
export default defineConfig({
  test: {
    projects: [
      {
        resolve,
        plugins: [pageScript()],
        test: {
          ...patience,
          globalSetup,
          name: 'unit',
          environment: 'node',
          css,
          include: ['apps/**/*.test.ts', 'ui/**/*.test.ts', 'scripts/**/*.test.ts'],
          exclude: ['**/node_modules/**', '**/*.browser.test.*'],
        },
      },
      {
        resolve,
        plugins: [react(), pageScript(), viewerAssets()],
        publicDir: 'ui/shell/public',
        // Found before the first test; a library met later would load a second React.
        optimizeDeps: { entries: ['ui/**/*.{ts,tsx}'], include: ['react/jsx-dev-runtime'] },
        test: {
          ...patience,
          globalSetup,
          name: 'browser',
          sequence: { groupOrder: 1 },
          include: ['ui/**/*.browser.test.{ts,tsx}', 'apps/**/*.browser.test.{ts,tsx}'],
          setupFiles: ['ui/shell/testing/set-up.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            // A click that waits in vain then says for what.
            provider: playwright({ launchOptions: { executablePath: chromiumPath() }, actionTimeout: 60_000 }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        resolve,
        plugins: [pageScript()],
        test: {
          ...patience,
          globalSetup,
          name: 'application',
          environment: 'node',
          css,
          include: ['tests/*.test.ts'],
          sequence: { groupOrder: 2 },
          maxWorkers: 4,
        },
      },
    ],
  },
});
