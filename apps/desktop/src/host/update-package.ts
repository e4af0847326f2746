import { createReadStream, createWriteStream } from 'node:fs';
import { type FileHandle, mkdir, open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createInflateRaw } from 'node:zlib';

/*
 * A package is a zip archive, its entries stored or deflated, each with its Unix mode in
 * the upper half of the external attributes. The archive's list of contents stands at its
 * end, without a comment after it.
 */
interface Entry {
  name: string;
  mode: number;
  deflated: boolean;
  packedSize: number;
  offset: number;
}

const END_LENGTH = 22;
const END = 0x06054b50;
const LOCAL_LENGTH = 30;

/** Writes the files of a package into a folder, over those that are there. */
export async function unpack(archive: string, folder: string): Promise<void> {
  const file = await open(archive);
  try {
    for (const entry of await readEntries(file)) await writeEntry(archive, file, entry, join(folder, entry.name));
  } finally {
    await file.close();
  }
}

async function readEntries(file: FileHandle): Promise<Entry[]> {
  const { size } = await file.stat();
  const end = await read(file, size - END_LENGTH, END_LENGTH);
  if (end.readUInt32LE(0) !== END) throw new Error('The update package is broken');
  const list = await read(file, end.readUInt32LE(16), end.readUInt32LE(12));
  const entries: Entry[] = [];
  for (let at = 0; at < list.length; ) {
    const length = list.readUInt16LE(at + 28);
    const name = list.toString('utf8', at + 46, at + 46 + length);
    if (!isInside(name)) throw new Error(`The update package names ${JSON.stringify(name)}`);
    entries.push({
      name,
      mode: (list.readUInt32LE(at + 38) >>> 16) & 0o777,
      deflated: list.readUInt16LE(at + 10) === 8,
      packedSize: list.readUInt32LE(at + 20),
      offset: list.readUInt32LE(at + 42),
    });
    at += 46 + length + list.readUInt16LE(at + 30) + list.readUInt16LE(at + 32);
  }
  return entries;
}

async function writeEntry(archive: string, file: FileHandle, entry: Entry, path: string): Promise<void> {
  const local = await read(file, entry.offset, LOCAL_LENGTH);
  const start = entry.offset + LOCAL_LENGTH + local.readUInt16LE(26) + local.readUInt16LE(28);
  await mkdir(dirname(path), { recursive: true });
  // A new file, since the old one may be a program that is running or be write-protected.
  await rm(path, { force: true });
  const target = createWriteStream(path, { mode: entry.mode || 0o644 });
  if (entry.packedSize === 0) return await pipeline([], target);
  const source = createReadStream(archive, { start, end: start + entry.packedSize - 1 });
  await (entry.deflated ? pipeline(source, createInflateRaw(), target) : pipeline(source, target));
}

async function read(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const buffer = Buffer.alloc(length);
  const { bytesRead } = await file.read(buffer, 0, length, position);
  if (bytesRead !== length) throw new Error('The update package is broken');
  return buffer;
}

/** Names use "/" and stay in the folder. */
export function isInside(name: string): boolean {
  return !/[\\\0]/.test(name) && name.split('/').every((part) => !['', '.', '..'].includes(part));
}
