import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/*
 * An installed application is one folder, which an update replaces as a whole:
 *
 *   application.json        {"version": "1.2.3"}; its presence is what makes a build a packaged one
 *   varnok                  starts the application
 *   runtime/                the copy of Node that runs everything here
 *   programs/, page/        as in `dist`
 *   node_modules/           the packages that the programs load
 *   resources/              varnok-update-key.pem, bin/varnok-core, code/bin/varnok
 */

export interface Installation {
  version: string;
  /** The application folder. */
  folder: string;
  resources: string;
}

/** The installation to which a folder of built programs belongs; a development build has none. */
export function findInstallation(programs: string): Installation | undefined {
  const folder = dirname(programs);
  try {
    const value: unknown = JSON.parse(readFileSync(join(folder, 'application.json'), 'utf8'));
    if (typeof value !== 'object' || value === null || !('version' in value)) return undefined;
    return { version: String(value.version), folder, resources: join(folder, 'resources') };
  } catch {
    return undefined;
  }
}

/** The public key that signs this installation's updates (SPKI, PEM), chosen when it was packaged. */
export function updateKey(resources: string): string | undefined {
  try {
    return readFileSync(join(resources, 'varnok-update-key.pem'), 'utf8');
  } catch {
    return undefined;
  }
}
