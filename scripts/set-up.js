import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromiumPath } from './chromium.js';

export const root = fileURLToPath(new URL('..', import.meta.url));
const notes = join(root, 'node_modules', '.varnok');

/** Packages, a browser and a current build; each only when it is missing. Runs before any package exists. */
export async function setUp({ build = true } = {}) {
  installPackages();
  findBrowser();
  if (build) buildWhenChanged();
}

function installPackages() {
  const wanted = digest(readFileSync(join(root, 'package-lock.json')));
  if (remembered('packages') === wanted) return;
  run('Installing packages…', 'npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error']);
  remember('packages', wanted);
}

function findBrowser() {
  if (chromiumPath()) return;
  const debian = existsSync('/etc/debian_version') && process.getuid?.() === 0;
  if (!debian) {
    stop(
      'Varnok needs Chromium, Google Chrome or Microsoft Edge. Install one, for example with "sudo apt install chromium".',
    );
  }
  run('Installing Chromium…', 'apt-get', ['update', '-qq']);
  run('', 'apt-get', ['install', '-y', '-qq', '--no-install-recommends', 'chromium', 'fonts-liberation']);
  if (!chromiumPath()) stop('Chromium could not be installed. Install it, then try again.');
}

function buildWhenChanged() {
  const wanted = sourceDigest();
  if (remembered('build') === wanted && existsSync(join(root, 'dist', 'page', 'index.html'))) return;
  run('Building Varnok…', process.execPath, [join(root, 'scripts', 'build.js')]);
  remember('build', wanted);
}

/** Names, sizes and times of everything a build reads. */
function sourceDigest() {
  const hash = createHash('sha256');
  const visit = (path) => {
    const stats = statSync(path);
    if (stats.isDirectory()) {
      for (const name of readdirSync(path).sort()) {
        if (name !== 'node_modules' && name !== 'dist') visit(join(path, name));
      }
    } else if (!/\.test\.tsx?$/.test(path)) {
      hash.update(`${relative(root, path)} ${stats.size} ${stats.mtimeMs}\n`);
    }
  };
  for (const name of ['apps', 'ui', 'scripts', 'package.json', 'package-lock.json']) visit(join(root, name));
  return hash.digest('hex');
}

function remembered(name) {
  try {
    return readFileSync(join(notes, name), 'utf8');
  } catch {
    return '';
  }
}

function remember(name, text) {
  mkdirSync(notes, { recursive: true });
  writeFileSync(join(notes, name), text);
}

const digest = (bytes) => createHash('sha256').update(bytes).digest('hex');

function run(title, command, args) {
  if (title) console.log(title);
  const windows = process.platform === 'win32';
  const { status } = spawnSync(command, args, {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: windows && command === 'npm',
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
  if (status !== 0) stop(`${command} ended with an error; see above.`);
}

function stop(sentence) {
  console.error(sentence);
  process.exit(1);
}
