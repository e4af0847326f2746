import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingHttpHeaders } from 'node:http';
import { type Answer, json, Refusal } from './answer';

/** Answers a file, or the one part of it that was asked for. */
export async function sendFile(
  file: string,
  type: string,
  headers: IncomingHttpHeaders,
  /** The name under which it is saved, when that was asked for. */
  download?: string,
): Promise<Answer> {
  const size = await stat(file).then(
    (stats) => stats.size,
    () => {
      throw new Refusal(404, 'The file is unavailable.', 'NOT_FOUND');
    },
  );
  const common = {
    'content-type': type,
    'accept-ranges': 'bytes',
    // In a browser's folder it would outlive the chat that it was deleted with.
    'cache-control': 'no-store',
    ...(download === undefined ? {} : { 'content-disposition': disposition(download) }),
  };
  // Without a validator of ours no earlier part can be known to belong to the same file.
  const range = headers['if-range'] ? undefined : readRange(headers.range, size);
  if (range === 'beyond') {
    const refused = json({ error: 'The file is shorter than that.' }, 416);
    return { ...refused, headers: { ...refused.headers, 'content-range': `bytes */${size}` } };
  }
  if (!range) return { headers: { ...common, 'content-length': size }, body: createReadStream(file) };
  const { start, end } = range;
  return {
    status: 206,
    headers: { ...common, 'content-length': end - start + 1, 'content-range': `bytes ${start}-${end}/${size}` },
    body: createReadStream(file, { start, end }),
  };
}

/** The asked part, both ends included; several parts or nonsense count as the whole. */
export function readRange(
  header: string | undefined,
  size: number,
): { start: number; end: number } | 'beyond' | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? [];
  if (first === '' && last === '') return undefined;
  if (first === '') {
    const length = Math.min(Number(last), size);
    return length === 0 ? 'beyond' : { start: size - length, end: size - 1 };
  }
  const start = Number(first);
  const end = last === '' ? size - 1 : Math.min(Number(last), size - 1);
  if (last !== '' && Number(last) < start) return undefined;
  return start >= size ? 'beyond' : { start, end };
}

/** Names in any script, also for who reads only plain letters. */
function disposition(name: string): string {
  const plain = name.replace(/[^\w .()-]/g, '_');
  const whole = encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
  return `attachment; filename="${plain}"; filename*=UTF-8''${whole}`;
}
