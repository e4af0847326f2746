import { join } from 'node:path';
import type { Application, WindowsOnly } from './host/application-host';

/** The program that sees and drives the windows of other applications, for Computer and appshots. */
export interface WindowsHelper {
  path: string;
  /** Arguments that leave our own window out of all it lists and takes. */
  exclude: readonly string[];
}

export function windowsHelper(
  { packaged, folder, resources }: Pick<Application, 'packaged' | 'folder' | 'resources'>,
  { windowProcess }: Pick<WindowsOnly, 'windowProcess'>,
): WindowsHelper {
  const name = 'varnok-appshot.exe';
  return {
    path: packaged ? join(resources, 'bin', name) : join(folder, 'native', 'appshot', 'bin', name),
    exclude: ['--exclude', String(windowProcess)],
  };
}

export const HELPER_MISSING = 'The appshot helper is missing from this installation.';
