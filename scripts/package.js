import { chmodSync, cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { builtinModules } from 'node:module';
import { dirname, join, relative, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { root, setUp } from './set-up.js';

/*
 * Makes the application folder, which runs anywhere on a system like this one that
 * has a browser to draw the window:
 *
 *   node scripts/package.js [--out <folder>] [--version <1.2.3>] [--update-key <public key, PEM>]
 *     [--as-built]  takes what the last build made
 */

const { version: builtVersion } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const { values: options } = parseArgs({
  options: {
    out: { type: 'string', default: join(root, 'dist/application') },
    version: { type: 'string', default: builtVersion },
    'update-key': { type: 'string', default: process.env.VARNOK_UPDATE_KEY ?? '' },
    'as-built': { type: 'boolean', default: false },
  },
});
if (process.platform === 'win32') throw new Error('Packages for Windows are not made yet.');
const out = resolve(options.out);
if (existsSync(out) && readdirSync(out).length > 0 && !existsSync(join(out, 'application.json'))) {
  throw new Error(`${out} holds other files.`);
}

if (!options['as-built']) await setUp();
rmSync(out, { recursive: true, force: true });
const withoutMaps = (file) => !file.endsWith('.map');
cpSync(join(root, 'dist/programs'), join(out, 'programs'), { recursive: true, filter: withoutMaps });
cpSync(join(root, 'dist/page'), join(out, 'page'), { recursive: true, filter: withoutMaps });
cpSync(join(root, 'dist/resources'), join(out, 'resources'), { recursive: true });
for (const folder of neededPackages(join(root, 'dist/programs'))) {
  const nested = join(folder, 'node_modules');
  const filter = (file) => file !== nested;
  cpSync(folder, join(out, relative(root, folder)), { recursive: true, dereference: true, filter });
}
write('application.json', JSON.stringify({ version: options.version }));
write('package.json', JSON.stringify({ name: 'varnok', version: options.version, type: 'module' }));
mkdirSync(join(out, 'runtime'));
cpSync(process.execPath, join(out, 'runtime/node'), { dereference: true });
cpSync(join(root, 'scripts/local-service.js'), join(out, 'programs/local-service.js'));
write(
  'programs/start.js',
  `import { runApplication } from './local-service.js';
// A switch for development, which an installed shell doesn't read either.
delete process.env.VARNOK_USER_DATA;
await runApplication(import.meta.dirname);
`,
);
writeStarter('varnok', 'programs/start.js');
writeStarter('resources/bin/varnok-core', 'programs/core.js');
writeStarter('resources/code/bin/varnok', 'programs/code.js');
if (options['update-key']) {
  write('resources/varnok-update-key.pem', readFileSync(options['update-key']));
}
console.log(`Varnok ${options.version} is ready: ${join(out, 'varnok')}`);

/** Runs a program with the folder's own Node, wherever the folder lies and through whatever link it is called. */
function writeStarter(name, program) {
  const up = relative(dirname(join(out, name)), out) || '.';
  write(
    name,
    `#!/bin/sh
file=$0
while [ -h "$file" ]; do
  link=$(readlink "$file")
  case $link in /*) file=$link ;; *) file=$(dirname "$file")/$link ;; esac
done
folder=$(cd "$(dirname "$file")/${up}" && pwd) || exit 1
exec "$folder/runtime/node" "$folder/${program}" "$@"
`,
  );
  chmodSync(join(out, name), 0o755);
}

function write(name, content) {
  mkdirSync(dirname(join(out, name)), { recursive: true });
  writeFileSync(join(out, name), content);
}

/** Folders of the packages that the built programs load, and of all that those need in turn. */
function neededPackages(programs) {
  const found = new Set();
  const visit = (name, from) => {
    const folder = findPackage(name, from);
    if (!folder || found.has(folder)) return;
    found.add(folder);
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) visit(needed, folder);
  };
  for (const file of readdirSync(programs, { recursive: true })) {
    if (!file.endsWith('.js')) continue;
    for (const name of importedPackages(readFileSync(join(programs, file), 'utf8'))) visit(name, root);
  }
  return found;
}

function importedPackages(code) {
  const imports = code.matchAll(/\b(?:from|import|require)\s*\(?\s*["']([^"'.\s][^"'\s]*)["']/g);
  const names = [...imports].map(([, path]) => path.split('/', path.startsWith('@') ? 2 : 1).join('/'));
  return new Set(names.filter((name) => !name.startsWith('node:') && !builtinModules.includes(name)));
}

/** As Node finds it: in the folder's own packages, then in those around it. */
function findPackage(name, from) {
  for (let folder = from; ; folder = dirname(folder)) {
    const found = join(folder, 'node_modules', name);
    if (existsSync(join(found, 'package.json'))) return found;
    if (folder === root || folder === dirname(folder)) return undefined;
  }
}
