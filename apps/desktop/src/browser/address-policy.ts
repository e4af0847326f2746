import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isInside } from '@varnok/common/is-inside';

/** What a tab of this folder may load: web sites, and files of the project. */
export function allowedURL(url: string, folder: string): boolean {
  if (url === 'about:blank') return true;
  if (!URL.canParse(url)) return false;
  const { protocol, username, password, host } = new URL(url);
  if (protocol === 'http:' || protocol === 'https:') return username === '' && password === '';
  if (protocol !== 'file:' || host !== '') return false;
  try {
    const path = resolve(fileURLToPath(url));
    const target = behindLinks(path);
    // A link counts by where it leads; what is not there leads nowhere.
    return target ? isInside(behindLinks(folder) ?? resolve(folder), target) : isInside(resolve(folder), path);
  } catch {
    return false;
  }
}

function behindLinks(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}
