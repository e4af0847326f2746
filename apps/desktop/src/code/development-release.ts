/*
 * Picks the first usable release folder from a short list, or fails with an error that names the
 * places searched. A folder is usable when its version file names exactly the expected Code and
 * engine versions and both engine files exist.
 */
import { readFileSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { codePaths } from '@varnok/common/code-paths';
import { CODE_VERSION, ENGINE_VERSION } from '@varnok/common/code-versions';

/** The Code release that the development build in `folder` runs: the chosen one, else the built or the installed one. */
export function developmentRelease(folder: string, platform: NodeJS.Platform = process.platform): string {
  const chosen = process.env.VARNOK_CODE_RELEASE;
  // The architecture is that of the running process, whatever `platform` is passed: `win32` on x64
  // gives `windows-x64`.
  const system = `${platform === 'win32' ? 'windows' : platform}-${process.arch}`;
  const candidates = chosen
    ? [resolve(chosen)]
    : [
        resolve(folder, `../artifacts/code-production/release-${CODE_VERSION}`, system),
        join(codePaths().releases, CODE_VERSION),
      ];
  const release = candidates.find((candidate) => isUsable(candidate, platform));
  if (release) return release;
  const places = `${candidates.join(' or ')}${chosen ? ' (VARNOK_CODE_RELEASE)' : ''}`;
  throw new Error(
    `Varnok Code ${CODE_VERSION} (engine ${ENGINE_VERSION}) is missing, incomplete or incompatible at ${places}.`,
  );
}

function isUsable(folder: string, platform: NodeJS.Platform): boolean {
  // A missing file or broken JSON throws in here and counts as unusable, so the search goes on to
  // the next candidate.
  try {
    const version = JSON.parse(readFileSync(join(folder, 'resources/version.json'), 'utf8'));
    const engine = platform === 'win32' ? 'engine/vadizide.exe' : 'engine/vadizide';
    return (
      version.code === CODE_VERSION &&
      version.engine === ENGINE_VERSION &&
      statSync(join(folder, 'resources/engine.json')).isFile() &&
      statSync(join(folder, engine)).isFile()
    );
  } catch {
    return false;
  }
}
