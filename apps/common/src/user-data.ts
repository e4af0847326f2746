import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folder of all that is kept between runs, unless another was named. The local programs use it too. */
export function defaultUserData(): string {
  return join(configurationFolder(), 'Varnok');
}

function configurationFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support');
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData/Roaming');
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
}
