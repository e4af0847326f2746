import { stat } from 'node:fs/promises';
import type { FileRow } from './file-records';
import { openPicture } from './open-picture';
import type { StoredFiles } from './stored-files';

/** A bubble or thumbnail shows no more than this, in pixels. */
const LONGER = 800;
const SHORTER = 400;

/** Path of the picture scaled down until its longer side has 800 pixels or its shorter one 400; made once. */
export async function smallPicture(stored: StoredFiles, { id }: Pick<FileRow, 'id'>): Promise<string> {
  const path = stored.path(id, 'small');
  const isMade = await stat(path).then(
    () => true,
    () => false,
  );
  if (!isMade) await stored.write(id, await scaleDown(stored.path(id)), 'small');
  return path;
}

export async function scaleDown(picture: string | Buffer): Promise<Buffer> {
  const source = openPicture(picture);
  const { autoOrient: size } = await source.metadata();
  const [longer, shorter] = [Math.max(size.width, size.height), Math.min(size.width, size.height)];
  const scale = Math.min(1, Math.max(LONGER / longer, SHORTER / shorter));
  const width = Math.max(1, Math.round(size.width * scale));
  const height = Math.max(1, Math.round(size.height * scale));
  return source.resize({ width, height, fit: 'fill' }).webp({ quality: 82 }).toBuffer();
}
