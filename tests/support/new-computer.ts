import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Variables through which the user's own settings would reach the programs under test. */
const PERSONAL = /^(VARNOK|GIT|XDG|DBUS|LC)_|^(LANG|LANGUAGE|SHELL|ENV|BASH_ENV|ZDOTDIR)$|_proxy$/i;

/** All tests run as on a new computer: an empty home folder, and no skills, shells or switches of the user. */
export default function setUp(): () => void {
  const home = mkdtempSync(join(tmpdir(), 'varnok-home-'));
  for (const name of Object.keys(process.env)) if (PERSONAL.test(name)) delete process.env[name];
  process.env.HOME = home;
  process.env.GIT_CONFIG_NOSYSTEM = '1';
  process.umask(0o022);
  return () => rmSync(home, { recursive: true, force: true, maxRetries: 5 });
}
