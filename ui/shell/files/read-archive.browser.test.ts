import { strToU8, zipSync } from 'fflate';
import { afterEach, expect, test, vi } from 'vitest';
import { readArchiveDirectory, readArchiveEntry } from './read-archive';

/** Serves an archive by ranges, and notes how much of it was read. */
function serve(archive: Uint8Array) {
  const read = { bytes: 0 };
  vi.spyOn(window, 'fetch').mockImplementation(async (_, init) => {
    const [, first = '', last = ''] = /bytes=(\d*)-(\d*)/.exec(new Headers(init?.headers).get('range') ?? '') ?? [];
    // Without a first number the range counts from the end: "-65557" asks for the last 65,557
    // bytes, or for all of a shorter archive.
    const start = first === '' ? Math.max(0, archive.length - Number(last)) : Number(first);
    const part = archive.slice(start, first === '' ? archive.length : Number(last) + 1);
    read.bytes += part.length;
    const headers = { 'content-range': `bytes ${start}-${start + part.length - 1}/${archive.length}` };
    return new Response(part, { status: 206, headers });
  });
  return read;
}
afterEach(() => void vi.restoreAllMocks());

const limit = { bytes: 1_000_000, message: 'Too large' };

test('an archive tells its files without being read, and gives out one of them', async () => {
  // Random bytes don't shrink, so twenty of these make an archive of about 1.2 MB. One call fills
  // at most 65,536 bytes.
  const noise = crypto.getRandomValues(new Uint8Array(60_000));
  const read = serve(
    zipSync({
      'docs/': new Uint8Array(),
      'docs/Küche.txt': strToU8('Soup '.repeat(100)),
      ...Object.fromEntries(Array.from({ length: 20 }, (_, at) => [`${at}.bin`, noise])),
      'plain.txt': [strToU8('as it is'), { level: 0 }],
    }),
  );
  const entries = await readArchiveDirectory('/a.zip');
  expect(entries.slice(0, 2).map(({ name, size }) => [name, size])).toEqual([
    ['docs/', 0],
    ['docs/Küche.txt', 500],
  ]);
  const textOf = async (name: string) => {
    const entry = entries.find((other) => other.name === name);
    return entry && new TextDecoder().decode(await readArchiveEntry('/a.zip', entry, limit));
  };
  expect(await textOf('docs/Küche.txt')).toBe('Soup '.repeat(100));
  expect(await textOf('plain.txt')).toBe('as it is');
  // The tail takes 65,557 bytes and holds the whole directory; each of the two files adds a head
  // of 30 bytes and its few packed bytes.
  expect(read.bytes).toBeLessThan(70_000);
});

test('an entry that unpacks to more than it says is given up in time', async () => {
  const archive = zipSync({ 'a.txt': new Uint8Array(50_000_000) });
  serve(archive);
  const [entry] = await readArchiveDirectory('/a.zip');
  if (!entry) throw new Error('no entry');
  // The false size of 10 passes the check made before unpacking, so only the count of unpacked
  // bytes can stop this one.
  await expect(readArchiveEntry('/a.zip', { ...entry, size: 10 }, limit)).rejects.toThrow('Too large');
});

test('what is no archive says so', async () => {
  serve(strToU8('only text'));
  await expect(readArchiveDirectory('/a.zip')).rejects.toThrow('This archive could not be read.');
});
