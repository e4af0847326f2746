import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { openPath, runOpener } from '@varnok/common/open-outside';
import type { DesktopBus } from './desktop-bus';

export async function showInFolder(path: string, bus: DesktopBus): Promise<void> {
  if (process.platform === 'darwin') return await runOpener('open', ['-R', path]);
  const items = [pathToFileURL(path).href];
  try {
    await bus.call({
      service: 'org.freedesktop.FileManager1',
      path: '/org/freedesktop/FileManager1',
      interface: 'org.freedesktop.FileManager1',
      member: 'ShowItems',
      signature: 'ass',
      values: [items, ''],
    });
  } catch {
    // Not every file manager can mark a file.
    await openPath(dirname(path));
  }
}
