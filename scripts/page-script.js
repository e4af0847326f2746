import { build } from 'vite';
import { aliases } from './aliases.js';

const MARK = '?script';

/**
 * `import text from './x.ts?script'` gives the module as one script text, for
 * code that runs in a page but is put there by the shell.
 */
export function pageScript() {
  return {
    name: 'page-script',
    enforce: 'pre',
    async resolveId(id, importer) {
      if (!id.endsWith(MARK)) return null;
      const found = await this.resolve(id.slice(0, -MARK.length), importer, { skipSelf: true });
      return found && `\0${found.id}${MARK}`;
    },
    async load(id) {
      if (!id.startsWith('\0') || !id.endsWith(MARK)) return null;
      const entry = id.slice(1, -MARK.length);
      this.addWatchFile(entry);
      const result = await build({
        configFile: false,
        logLevel: 'warn',
        publicDir: false,
        resolve: { alias: aliases },
        plugins: [pageScript()],
        build: {
          write: false,
          target: 'chrome120',
          minify: false,
          rolldownOptions: { checks: { bundlerTimings: false } },
          lib: { entry, formats: ['iife'], name: 'script' },
        },
      });
      const [{ output }] = [result].flat();
      // Only the effects count; the bundle's own variable would be left in the page.
      const code = output[0].code.replace(/^var script ?= ?/, '');
      return { code: `export default ${JSON.stringify(code)};`, moduleType: 'js' };
    },
  };
}
