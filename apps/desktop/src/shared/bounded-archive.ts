import { unzipSync, zipSync } from 'fflate';

/** Bytes that an office file may take up unpacked: a small one can unpack to gigabytes. */
const MOST_BYTES = 300 * 1024 * 1024;

interface UnpackOptions {
  /** By name; without it all files are unpacked. */
  wanted?: (name: string) => boolean;
  mostBytes?: number;
}

/** Workbooks, documents and slides of today are zip archives; older ones aren't. */
export function isZip(bytes: Uint8Array): boolean {
  return bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] === 3 && bytes[3] === 4;
}

/** The files of an archive by name. Fails before it unpacks anything when they would be too large together. */
export function unpackWithin(
  archive: Uint8Array,
  { wanted = () => true, mostBytes = MOST_BYTES }: UnpackOptions = {},
): Record<string, Uint8Array> {
  let total = 0;
  unzipSync(archive, {
    filter({ name, size, originalSize }) {
      // No more is written than the directory says; of stored files it is the other size that counts.
      if (wanted(name)) total += Math.max(size, originalSize);
      return false;
    },
  });
  if (!(total <= mostBytes)) throw new Error('Its contents are too large to read here.');
  return unzipSync(archive, { filter: ({ name }) => wanted(name) });
}

/**
 * The same archive without compression, for readers that would unpack it themselves
 * and heed no limit.
 */
export function plainArchive(archive: Uint8Array): Uint8Array {
  return zipSync(unpackWithin(archive), { level: 0 });
}
