import { createHash } from 'node:crypto';
import { join, posix, win32 } from 'node:path';
import { resolveCodeHome } from '@varnok/common/code-paths';

/** The key under which everything of a project folder is filed; letter case counts except on Windows. */
export function projectHash(projectDir: string, platform: NodeJS.Platform = process.platform): string {
  const path = (platform === 'win32' ? win32 : posix).resolve(projectDir).replace(/[\\/]+$/, '');
  const key = platform === 'win32' ? path.toLowerCase() : path;
  return createHash('sha256').update(key).digest('hex').slice(0, 16);
}

export function canvasProjectDir(projectDir: string, codeHome?: string): string {
  return join(resolveCodeHome(codeHome), 'canvas', projectHash(projectDir));
}

export function canvasFontsDir(codeHome?: string): string {
  return join(resolveCodeHome(codeHome), 'canvas', 'fonts');
}
