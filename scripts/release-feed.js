import { createHash, sign } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve, sep } from 'node:path';
import { parseArgs } from 'node:util';
import { runnerImport } from 'vite';
import { root } from './set-up.js';
import { listZip, writeZip } from './zip.js';

/*
 * Adds a packaged application to a folder of releases and signs what it says about
 * itself. The folder can then be served as it is:
 *
 *   node scripts/release-feed.js --key <private key, PEM> [--app <folder>] [--out <folder>]
 *     [--channel <name>] [--days <until the signature expires>] [--rollback]
 */

const { values: options } = parseArgs({
  options: {
    key: { type: 'string' },
    app: { type: 'string', default: join(root, 'dist/application') },
    out: { type: 'string', default: join(root, 'dist/releases') },
    channel: { type: 'string', default: 'stable' },
    days: { type: 'string', default: '90' },
    rollback: { type: 'boolean', default: false },
  },
});
if (!options.key) throw new Error('Name the private key that signs the release: --key <file>');
const key = readFileSync(options.key, 'utf8');
const [app, out] = [resolve(options.app), resolve(options.out)];
const { compareVersions } = await sharedCode('host/versions.ts');
const { updatePlatform } = await sharedCode('updates/manifest.ts');
const { version } = JSON.parse(readFileSync(join(app, 'application.json'), 'utf8'));
const feedFile = `releases.${options.channel}.json`;

mkdirSync(out, { recursive: true });
const earlier = readEntries().filter((entry) => entry.Version !== version);
const full = addPackage('Full', applicationFiles());
const before = earlier
  .filter((entry) => entry.Type === 'Full' && compareVersions(entry.Version, version) < 0)
  .sort((a, b) => compareVersions(b.Version, a.Version))[0];
const entries = [...earlier, full, ...(before ? [addPackage('Delta', changesSince(before))] : [])];
const feed = Buffer.from(JSON.stringify({ Assets: entries }));
writeFileSync(join(out, feedFile), feed);

const now = Date.now();
const manifest = Buffer.from(
  JSON.stringify({
    schema: 1,
    platform: updatePlatform(),
    version,
    feed: { file: feedFile, sha256: digest(feed), size: feed.length },
    publishedAt: new Date(now).toISOString(),
    expiresAt: new Date(now + Number(options.days) * 24 * 60 * 60 * 1000).toISOString(),
    rollback: options.rollback,
  }),
);
writeFileSync(join(out, 'varnok-desktop.json'), manifest);
writeFileSync(join(out, 'varnok-desktop.json.sig'), sign('sha256', manifest, key));
console.log(`Varnok ${version} is in ${out}`);

function readEntries() {
  const file = join(out, feedFile);
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).Assets : [];
}

function applicationFiles() {
  const paths = readdirSync(app, { recursive: true }).sort();
  return paths.flatMap((path) => {
    const stats = statSync(join(app, path));
    if (!stats.isFile()) return [];
    const bytes = () => readFileSync(join(app, path));
    return [{ name: path.split(sep).join('/'), mode: stats.mode & 0o777, bytes }];
  });
}

/** The files that differ from an earlier release, and a list of those that are gone. */
function changesSince(release) {
  const [old, now] = [listZip(join(out, release.FileName)), listZip(join(out, full.FileName))];
  const removed = [...old.keys()].filter((name) => !now.has(name));
  const list = Buffer.from(JSON.stringify({ from: release.Version, removed }));
  const changed = applicationFiles().filter(({ name }) => old.get(name) !== now.get(name));
  return [{ name: 'delta.json', mode: 0o644, bytes: list }, ...changed];
}

function addPackage(type, files) {
  const name = `varnok-${version}-${options.channel}-${type.toLowerCase()}.nupkg`;
  writeZip(join(out, name), files);
  const bytes = readFileSync(join(out, name));
  return { Type: type, Version: version, FileName: name, SHA256: digest(bytes), Size: bytes.length };
}

function digest(bytes) {
  return createHash('sha256').update(bytes).digest('hex');
}

/** The application reads releases with the same rules. */
async function sharedCode(name) {
  return (await runnerImport(join(root, 'apps/desktop/src', name))).module;
}
