/**
 * Reads zip archives over HTTP by byte ranges, so that a large one need not be loaded to list it
 * or to take out one file. The directory comes first: the end of the archive tells where it lies,
 * and its records become entries. An entry then leads to its own head, behind which the packed
 * bytes are fetched and unpacked as a stream. Both steps need a server that answers ranges with
 * status 206, and the same archive under the same address. What doesn't fit the format ends in an
 * error meant for the user.
 */
export interface ArchiveEntry {
  /** The whole path inside the archive; that of a folder ends in "/". */
  name: string;
  /** Unpacked, in bytes. */
  size: number;
  compressed: number;
  /**
   * 0 for stored and 8 for deflated; others are listed but can't be unpacked here.
   */
  method: number;
  isEncrypted: boolean;
  /** Where the entry's own head begins. */
  offset: number;
}

const UNREADABLE = 'This archive could not be read. Open it with another app.';

/**
 * Sizes are those of the fixed part of a record. The comment behind this one has a length of two
 * bytes, hence at most 65,535.
 */
const END = { signature: 0x06054b50, size: 22, longestComment: 65_535 };
const LARGE_END_POINTER = { signature: 0x07064b50, size: 20 };
const LARGE_END = { signature: 0x06064b50, size: 56 };
const ENTRY = { signature: 0x02014b50, size: 46 };
const HEAD = { signature: 0x04034b50, size: 30 };
/** Stands where a number is too large for its place, and is told elsewhere. */
const ELSEWHERE = 0xffffffff;
/** Directories of millions of names would fill the memory. */
const LARGEST_DIRECTORY = 200 * 1024 * 1024;

/** The names and sizes in a zip archive, of which only the directory is read. */
export async function readArchiveDirectory(url: string): Promise<ArchiveEntry[]> {
  const { bytes: tail, start } = await readRange(url, `-${END.size + END.longestComment}`);
  const end = findEnd(tail);
  let [size, offset] = [end.getUint32(12, true), end.getUint32(16, true)];
  // A single marker is enough to send the reader to the large end record, which holds both numbers
  // in eight bytes each. Its pointer stands directly before the ordinary end record.
  if (size === ELSEWHERE || offset === ELSEWHERE || end.getUint16(10, true) === 0xffff) {
    const pointer = viewOf(tail, end.byteOffset - tail.byteOffset - LARGE_END_POINTER.size, LARGE_END_POINTER);
    const place = Number(pointer.getBigUint64(8, true));
    const { bytes } = await readRange(url, `${place}-${place + LARGE_END.size - 1}`);
    const large = viewOf(bytes, 0, LARGE_END);
    [size, offset] = [Number(large.getBigUint64(40, true)), Number(large.getBigUint64(48, true))];
  }
  // An empty directory has to leave here, as its range would end before it begins.
  if (size === 0) return [];
  if (size > LARGEST_DIRECTORY) throw new Error(UNREADABLE);
  // That of a small archive has come along already.
  const known = offset >= start ? tail.subarray(offset - start, offset - start + size) : undefined;
  // In an archive of 1,000,000 bytes the tail starts at 934,443, so a directory at 990,000 is
  // found at 55,557 in it. Only one that begins before the tail costs another request.
  return readEntries(known ?? (await readRange(url, `${offset}-${offset + size - 1}`)).bytes);
}

async function readRange(url: string, range: string): Promise<{ bytes: Uint8Array<ArrayBuffer>; start: number }> {
  const answer = await fetch(url, { cache: 'no-store', headers: { range: `bytes=${range}` } });
  // A server that ignores ranges answers 200 with the whole file; cancelling the body keeps that
  // from being downloaded.
  if (answer.status !== 206) {
    await answer.body?.cancel();
    throw new Error(UNREADABLE);
  }
  const start = Number(/^bytes (\d+)-/.exec(answer.headers.get('content-range') ?? '')?.[1] ?? 0);
  return { bytes: new Uint8Array(await answer.arrayBuffer()), start };
}

function viewOf(bytes: Uint8Array, at: number, { signature, size }: { signature: number; size: number }): DataView {
  if (at < 0 || at + size > bytes.length) throw new Error(UNREADABLE);
  // The bytes may be a part of a larger buffer, and a DataView counts from the start of the
  // buffer.
  const view = new DataView(bytes.buffer, bytes.byteOffset + at, size);
  if (view.getUint32(0, true) !== signature) throw new Error(UNREADABLE);
  return view;
}

function findEnd(tail: Uint8Array): DataView {
  const view = new DataView(tail.buffer, tail.byteOffset, tail.length);
  // The length of the comment isn't known yet, so the search goes backwards from the last place
  // where the record fits. Fewer than 22 bytes skip the loop and end in the error.
  for (let at = tail.length - END.size; at >= 0; at -= 1) {
    if (view.getUint32(at, true) === END.signature) return viewOf(tail, at, END);
  }
  throw new Error(UNREADABLE);
}

function readEntries(directory: Uint8Array): ArchiveEntry[] {
  const entries: ArchiveEntry[] = [];
  for (let at = 0; at + ENTRY.size <= directory.length; ) {
    const view = viewOf(directory, at, ENTRY);
    const nameEnd = at + ENTRY.size + view.getUint16(28, true);
    const extraEnd = nameEnd + view.getUint16(30, true);
    // Unpacked size, packed size, offset: withLargeNumbers relies on this order.
    const numbers = [view.getUint32(24, true), view.getUint32(20, true), view.getUint32(42, true)];
    const [size = 0, compressed = 0, offset = 0] = withLargeNumbers(numbers, directory.subarray(nameEnd, extraEnd));
    entries.push({
      name: decodeName(directory.subarray(at + ENTRY.size, nameEnd)),
      size,
      compressed,
      method: view.getUint16(10, true),
      isEncrypted: (view.getUint16(8, true) & 1) === 1,
      offset,
    });
    at = extraEnd + view.getUint16(32, true);
  }
  return entries;
}

/** Numbers beyond 4 GB stand in an extra field, in the same order. */
function withLargeNumbers(numbers: readonly number[], extra: Uint8Array): readonly number[] {
  if (!numbers.includes(ELSEWHERE)) return numbers;
  const view = new DataView(extra.buffer, extra.byteOffset, extra.length);
  // Each field has a head of four bytes, two for its kind and two for the length of what follows.
  for (let at = 0; at + 4 <= extra.length; at += 4 + view.getUint16(at + 2, true)) {
    if (view.getUint16(at, true) !== 1) continue;
    let next = at + 4;
    // Only numbers that carry the marker have a place in the field. With the first and third
    // marked, the first is read at 4 and the third at 12 of a leading field, and the second stays
    // as it is.
    return numbers.map((number) => {
      if (number !== ELSEWHERE || next + 8 > extra.length) return number;
      next += 8;
      return Number(view.getBigUint64(next - 8, true));
    });
  }
  return numbers;
}

/** Most programs write UTF-8, whether they say so or not. */
function decodeName(bytes: Uint8Array): string {
  // Only a fatal decoder throws on bytes that aren't UTF-8; otherwise the fallback would never be
  // reached.
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

const STORED = 0;
const DEFLATED = 8;

interface EntryLimit {
  bytes: number;
  /** Said of an entry that is larger, whatever the directory says of it. */
  message: string;
}

/** One file out of the archive, of which nothing else is read. */
export async function readArchiveEntry(url: string, entry: ArchiveEntry, limit: EntryLimit): Promise<Uint8Array> {
  const { offset, compressed, method } = entry;
  if (entry.isEncrypted || (method !== STORED && method !== DEFLATED)) {
    throw new Error('This file can’t be unpacked here. Open the archive with another app.');
  }
  if (entry.size > limit.bytes) throw new Error(limit.message);
  const { bytes } = await readRange(url, `${offset}-${offset + HEAD.size - 1}`);
  const head = viewOf(bytes, 0, HEAD);
  // The head has its own lengths of name and extra field, which may differ from those in the
  // directory, so the data can't be located without reading it.
  const start = offset + HEAD.size + head.getUint16(26, true) + head.getUint16(28, true);
  if (compressed === 0) return new Uint8Array();
  const answer = await fetch(url, {
    cache: 'no-store',
    headers: { range: `bytes=${start}-${start + compressed - 1}` },
  });
  if (answer.status !== 206 || !answer.body) throw new Error(UNREADABLE);
  // Zip holds bare deflate data without the zlib wrapper that plain "deflate" expects.
  const unpacked = method === DEFLATED ? answer.body.pipeThrough(new DecompressionStream('deflate-raw')) : answer.body;
  return collect(unpacked, limit);
}

async function collect(stream: ReadableStream<Uint8Array>, { bytes: most, message }: EntryLimit): Promise<Uint8Array> {
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let length = 0;
  const reader = stream.getReader();
  for (;;) {
    const { value, done } = await reader.read();
    if (done) break;
    length += value.length;
    // Counted as it unpacks, since the stated size may be wrong. The piece that goes beyond the
    // limit is not kept; exactly the limit still passes.
    if (length > most) {
      void reader.cancel().catch(() => undefined);
      throw new Error(message);
    }
    pieces.push(value as Uint8Array<ArrayBuffer>);
  }
  return new Uint8Array(await new Blob(pieces).arrayBuffer());
}
