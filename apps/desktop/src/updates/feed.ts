import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FeedEntry } from '../host/update-feed';

const DOWNLOAD_LIMIT_MS = 10 * 60 * 1000;

/** A file of the feed: over https (http on this computer only), or from a local folder. */
async function openFeedFile(base: string, file: string): Promise<AsyncIterable<Uint8Array>> {
  if (!/^https?:\/\//i.test(base)) return createReadStream(join(base, file));
  const url = new URL(file, base.endsWith('/') ? base : `${base}/`);
  const local = url.hostname === '127.0.0.1' || url.hostname === 'localhost';
  if (url.protocol !== 'https:' && !local) throw new Error('Updates require HTTPS');
  const answer = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_LIMIT_MS), cache: 'no-store' });
  if (!answer.ok || !answer.body) {
    await answer.body?.cancel();
    throw new Error(`Update download failed (${answer.status})`);
  }
  return answer.body;
}

/**
 * A small file of the feed. Nobody vouches for its length yet, so reading ends once it is
 * longer than `most` bytes; what comes back then is no longer what was signed.
 */
export async function fetchBytes(base: string, file: string, most: number): Promise<Uint8Array> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  for await (const piece of await openFeedFile(base, file)) {
    pieces.push(piece);
    length += piece.byteLength;
    if (length > most) break;
  }
  return Buffer.concat(pieces);
}

export function sha256(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}

/** Makes `folder` a feed of its own with the listed entries, of which `wanted` are fetched and verified. */
export async function prepareFeed(
  folder: string,
  source: { base: string; file: string },
  wanted: readonly FeedEntry[],
  listed: readonly FeedEntry[],
): Promise<void> {
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  for (const entry of wanted) await fetchPackage(folder, source.base, entry);
  await writeFile(join(folder, source.file), JSON.stringify({ Assets: listed }));
}

async function fetchPackage(folder: string, base: string, { FileName, SHA256, Size }: FeedEntry): Promise<void> {
  if (!/^[A-Za-z0-9._-]+\.nupkg$/.test(FileName) || !/^[0-9a-f]{64}$/i.test(SHA256)) {
    throw new Error('Update feed entry is invalid');
  }
  const path = join(folder, FileName);
  const hash = createHash('sha256');
  let size = 0;
  // Packages are too large to hold: written piece by piece.
  const file = await open(path, 'w');
  try {
    for await (const piece of await openFeedFile(base, FileName)) {
      size += piece.byteLength;
      if (size > Size) break;
      hash.update(piece);
      await file.writeFile(piece);
    }
  } finally {
    await file.close();
  }
  if (size === Size && hash.digest('hex') === SHA256.toLowerCase()) return;
  throw new Error(`Update package ${FileName} does not match the feed`);
}
