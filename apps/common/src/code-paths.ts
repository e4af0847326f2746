import { homedir } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';

/** Folders of the Code home, the place of everything Code keeps for the user. */
export interface CodePaths {
  root: string;
  config: string;
  data: string;
  state: string;
  cache: string;
  releases: string;
  skills: string;
}

const defaultHome = () => join(homedir(), '.varnok', 'code');

/** The Code home: the given folder, else `VARNOK_CODE_HOME`, else a folder in the user's home; empty means not given. */
export function resolveCodeHome(given?: string): string {
  const home = given || process.env.VARNOK_CODE_HOME || defaultHome();
  if (!isAbsolute(home)) throw new Error('VARNOK_CODE_HOME must be an absolute path');
  return home;
}

export function codePaths(given?: string): CodePaths {
  // A trailing separator would give one folder two names.
  const root = normalize(resolveCodeHome(given)).replace(/(?<=.)[\\/]+$/, '');
  return {
    root,
    config: join(root, 'config'),
    data: join(root, 'data'),
    state: join(root, 'state'),
    cache: join(root, 'cache'),
    releases: join(root, 'releases'),
    // Skills are shared with other tools of the same user unless Code was moved to a place of its own.
    skills: root === defaultHome() ? join(homedir(), '.varnok', 'skills') : join(root, 'skills'),
  };
}
