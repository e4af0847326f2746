import { SaxesParser } from 'saxes';
import type { AppLogo } from '../shared/desktop-records';
import { allOf, anyOf, type ByteTest, isJpeg, isPng, isWebp, spells } from './signatures';

export interface LogoService {
  /** Origin of the service, https only; without it there are no logos. */
  origin?: string;
  fetch: typeof fetch;
}

export const LOGO_LIMIT_BYTES = 256 * 1024;
const ANSWER_LIMIT_MS = 5000;

/** Is this the address of a logo, and of nothing else at the service? */
export function isLogoSource(source: unknown, { origin }: LogoService): source is string {
  if (!origin?.startsWith('https://') || typeof source !== 'string') return false;
  return source.startsWith(`${origin}/`) && /^\/api\/[A-Za-z0-9_-]{1,100}$/.test(source.slice(origin.length));
}

/** Nothing when the source is refused or does not answer with a picture. */
export async function fetchAppLogo(source: unknown, service: LogoService): Promise<AppLogo | undefined> {
  if (!isLogoSource(source, service)) return undefined;
  const answer = await service.fetch(source, {
    credentials: 'omit',
    redirect: 'error',
    signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
  });
  const type = answer.headers.get('content-type')?.split(';')[0]?.trim() ?? '';
  const tooLarge = Number(answer.headers.get('content-length')) > LOGO_LIMIT_BYTES;
  if (!answer.ok || !answer.body || !signatures.has(type) || tooLarge) {
    await answer.body?.cancel();
    return undefined;
  }
  const bytes = await readUpTo(answer.body, LOGO_LIMIT_BYTES);
  return bytes && isAppLogoImage(type, bytes) ? { type, bytes } : undefined;
}

/** The whole body, or nothing when it is longer than the limit. */
async function readUpTo(body: ReadableStream<Uint8Array>, limit: number): Promise<Uint8Array | undefined> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  // Leaving the loop cancels the body.
  for await (const piece of body) {
    length += piece.byteLength;
    if (length > limit) return undefined;
    pieces.push(piece);
  }
  return new Uint8Array(Buffer.concat(pieces));
}

const signatures: ReadonlyMap<string, ByteTest> = new Map([
  ['image/png', allOf(isPng, spells('IHDR', 12))],
  ['image/jpeg', isJpeg],
  ['image/gif', anyOf(spells('GIF87a'), spells('GIF89a'))],
  ['image/webp', isWebp],
  [
    'image/avif',
    allOf(spells('ftyp', 4), (bytes) => /avif|avis/.test(Buffer.from(bytes.subarray(8, 40)).toString('latin1'))),
  ],
  ['image/svg+xml', isDrawing],
]);

/** Does the content match the type? A wrong type could make a picture run as something else. */
export function isAppLogoImage(type: string, bytes: Uint8Array): boolean {
  return bytes.length > 0 && bytes.length <= LOGO_LIMIT_BYTES && (signatures.get(type)?.(bytes) ?? false);
}

function isDrawing(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes).trim();
  const start = /^(?:<\?xml[^>]*\?>\s+|<!--(?:(?!-->)[^])*-->\s+)*<svg(?:\s|>|\/>)/;
  if (!start.test(text) || /<!doctype/i.test(text)) return false;
  try {
    new SaxesParser().write(text).close();
    return true;
  } catch {
    return false;
  }
}
