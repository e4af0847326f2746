import { execFile } from 'node:child_process';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';

const FILE = 'varnok.desktop';

function menuEntry(): string {
  return join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications', FILE);
}
function loginEntry(): string {
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart', FILE);
}

/** Makes the installed application the one that opens addresses of a scheme, or takes it back. */
export async function setDefaultHandler(folder: string, scheme: string, on: boolean): Promise<void> {
  onLinux();
  if (!on) return await rm(menuEntry(), { force: true });
  const type = `x-scheme-handler/${scheme}`;
  // Each start comes here; mostly nothing has changed.
  if (!(await write(menuEntry(), desktopEntry(folder, [`MimeType=${type};`])))) return;
  await promisify(execFile)('xdg-mime', ['default', FILE, type]);
}

export async function opensAtLogin(): Promise<boolean> {
  const entry = await readFile(loginEntry(), 'utf8').catch(() => '');
  // Desktops switch an entry off in place.
  return entry !== '' && !/^(Hidden=true|X-GNOME-Autostart-enabled=false)$/m.test(entry);
}

export async function setOpenAtLogin(folder: string, on: boolean): Promise<void> {
  onLinux();
  if (on) await write(loginEntry(), desktopEntry(folder, []));
  else await rm(loginEntry(), { force: true });
}

export function desktopEntry(folder: string, more: readonly string[]): string {
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Varnok',
    `Exec=${quoted(join(folder, 'varnok'))} %u`,
    `Icon=${escaped(join(folder, 'page/brand/varnok.png'))}`,
    'Categories=Development;',
    'StartupWMClass=Varnok',
    ...more,
  ];
  return `${lines.join('\n')}\n`;
}

/** Backslashes count twice: once for the file, once for the command line in it. */
const escaped = (text: string) => text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n');
const quoted = (path: string) => escaped(`"${path.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`);

/** False when the file says this already. */
async function write(path: string, text: string): Promise<boolean> {
  const before = await readFile(path, 'utf8').catch(() => '');
  if (before === text) return false;
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
  return true;
}

function onLinux(): void {
  if (process.platform !== 'linux') throw new Error('Not available on this system');
}
