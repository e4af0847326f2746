import { access, constants, stat } from 'node:fs/promises';

/**
 * Whoever writes a new file in the place of an old one would get past its protection. Nothing but
 * its permissions stops an administrator, and they count for one too.
 */
export async function isWriteProtected(file: string): Promise<boolean> {
  const found = await stat(file).catch(() => undefined);
  if (!found) return false;
  const mayWrite = access(file, constants.W_OK).then(
    () => true,
    () => false,
  );
  return (found.mode & 0o222) === 0 || !(await mayWrite);
}
