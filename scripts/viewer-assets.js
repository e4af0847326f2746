import { readdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

/** Where the page finds the PDF renderer's worker and data. */
const PLACE = 'file-viewer/';
const FOLDERS = ['cmaps', 'standard_fonts', 'wasm', 'iccs'];
/** Runs scripts that a PDF brings along. */
const LEFT_OUT = /^quickjs-eval\./;

const renderer = () => dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));

/** Puts the data that the file viewers load by address into the built page, and serves it to component tests. */
export function viewerAssets() {
  return {
    name: 'viewer-assets',
    configureServer({ middlewares }) {
      const files = new Map(listFiles());
      middlewares.use((request, answer, next) => {
        const name = new URL(request.url, 'http://page').pathname.slice(1);
        const source = files.get(name);
        if (!source) return next();
        if (name.endsWith('.mjs')) answer.setHeader('content-type', 'text/javascript');
        if (name.endsWith('.wasm')) answer.setHeader('content-type', 'application/wasm');
        answer.end(readFileSync(source));
      });
    },
    generateBundle() {
      for (const [fileName, source] of listFiles()) {
        this.emitFile({ type: 'asset', fileName, source: readFileSync(source) });
      }
    },
  };
}

/** Names under the page's root with the files they come from. */
function listFiles() {
  const from = renderer();
  const data = FOLDERS.flatMap((folder) =>
    readdirSync(join(from, folder))
      .filter((name) => !LEFT_OUT.test(name))
      .map((name) => [`${PLACE}${folder}/${name}`, join(from, folder, name)]),
  );
  return [[`${PLACE}pdf.worker.min.mjs`, join(from, 'build/pdf.worker.min.mjs')], ...data];
}
