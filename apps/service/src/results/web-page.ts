import { lookup } from 'node:dns';
import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';
import { withTimeLimit } from '@varnok/common/time-limit';

/** The words of a web page. Refuses whatever is no public address. */
export type ReadPage = (url: string, signal: AbortSignal) => Promise<string>;

const LIMIT_MS = 8000;
const MAX_BYTES = 2 * 1024 * 1024;
const MAX_REDIRECTS = 5;

/** This computer, its network, and what else is no place of the public web. */
const inside = new BlockList();
for (const [net, bits] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  inside.addSubnet(net, bits, 'ipv4');
}
for (const [net, bits] of [
  ['::', 127],
  ['64:ff9b::', 96],
  ['2002::', 16],
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
] as const) {
  inside.addSubnet(net, bits, 'ipv6');
}

export const isPublic = (address: string) => !inside.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4');

/** Looks at the addresses that are then really used; a name may lead elsewhere the next time it is asked for. */
const lookupPublic: LookupFunction = (host, options, done) => {
  lookup(host, { ...options, all: true }, (error, found) => {
    const [first] = found ?? [];
    if (error || !first) return done(error ?? new Error('Unknown host'), '', 4);
    if (!found.every(({ address }) => isPublic(address))) return done(notPublic(), '', 4);
    if (options.all) done(null, found);
    else done(null, first.address, first.family);
  });
};
const notPublic = () => new Error('This address is not on the public web.');

/** What `readText` makes of a page's markup is its answer. */
export const createPageReader =
  (readText: (html: Buffer) => Promise<string>): ReadPage =>
  async (address, callerSignal) => {
    const signal = withTimeLimit(callerSignal, LIMIT_MS);
    let url = new URL(address);
    for (let count = 0; count <= MAX_REDIRECTS; count++) {
      const response = await get(url, signal);
      const { statusCode = 0, headers } = response;
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        response.destroy();
        url = new URL(headers.location, url);
        continue;
      }
      const type = headers['content-type'] ?? 'text/html';
      if (statusCode !== 200 || !/^(text\/|application\/(xhtml|json))/i.test(type)) {
        response.destroy();
        throw new Error(
          statusCode === 200 ? `This is no text but ${type}.` : `The page answered with status ${statusCode}.`,
        );
      }
      const content = await readBody(response);
      return /html/i.test(type) ? await readText(inUtf8(content, type)) : content.toString('utf8');
    }
    throw new Error('The page only leads on to other addresses.');
  };

function get(url: URL, signal: AbortSignal): Promise<IncomingMessage> {
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (!/^https?:$/.test(url.protocol) || (isIP(host) && !isPublic(host))) return Promise.reject(notPublic());
  const headers = { accept: 'text/html, text/*;q=0.8', 'user-agent': 'Varnok' };
  return new Promise((resolve, reject) => {
    const request = (url.protocol === 'https:' ? requestHttps : requestHttp)(url, {
      signal,
      lookup: lookupPublic,
      headers,
      agent: false,
    });
    request.on('response', resolve).on('error', reject).end();
  });
}

/** The beginning of a long page will do. */
async function readBody(response: IncomingMessage): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of response) {
    pieces.push(piece);
    size += piece.length;
    if (size >= MAX_BYTES) break;
  }
  return Buffer.concat(pieces).subarray(0, MAX_BYTES);
}

/** Many pages name their encoding only themselves, near the beginning. */
function inUtf8(content: Buffer, type: string): Buffer {
  const head = content.toString('latin1', 0, 2048).match(/<meta[^>]*>/gi) ?? [];
  const [charset = 'utf-8'] = [type, ...head].flatMap((text) => /charset=["']?([\w-]+)/i.exec(text)?.[1] ?? []);
  if (/^utf-?8$/i.test(charset)) return content;
  try {
    return Buffer.from(new TextDecoder(charset).decode(content));
  } catch {
    return content;
  }
}
