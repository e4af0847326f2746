import type { IncomingMessage } from 'node:http';
import { isRecord } from '@varnok/desktop/shared/values';
import { Refusal } from './answer';

const JSON_LIMIT = 1024 * 1024;
/** How much of a refused body is still read. */
const DISCARD_LIMIT = 512 * 1024 * 1024;

/**
 * Reads a body that may come without its length. One that is too long is read to its end
 * all the same: an early answer would break the sender's request, and nobody would see it.
 */
export async function readBytes(request: IncomingMessage, limit: number, tooLong: string): Promise<Buffer> {
  let pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of chunks(request)) {
    length += piece.length;
    if (length <= limit) pieces.push(piece);
    else pieces = [];
  }
  if (length > limit) throw new Refusal(413, tooLong, 'TOO_LARGE');
  return Buffer.concat(pieces);
}

interface JsonOptions {
  limit?: number;
  /** Said of a body beyond the limit. */
  tooLong?: string;
  /** Answers nothing for a request without a body, in place of refusing it. */
  orNothing?: boolean;
}

export function readJson(
  request: IncomingMessage,
  options?: Omit<JsonOptions, 'orNothing'>,
): Promise<Record<string, unknown>>;
export function readJson(
  request: IncomingMessage,
  options: { orNothing: true },
): Promise<Record<string, unknown> | undefined>;
export async function readJson(request: IncomingMessage, options: JsonOptions = {}) {
  const { limit = JSON_LIMIT, tooLong = 'This request is too large.', orNothing } = options;
  const bytes = await readBytes(request, limit, tooLong);
  if (orNothing && bytes.length === 0) return undefined;
  let value: unknown;
  try {
    value = JSON.parse(bytes.toString('utf8'));
  } catch {}
  if (!isRecord(value)) throw new Refusal(400, 'This request could not be read.', 'BAD_REQUEST');
  return value;
}

const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i;
/** Ids that the page makes have this form. */
export const isUuid = (value: unknown): value is string => typeof value === 'string' && UUID.test(value);

export async function readForm(request: IncomingMessage): Promise<URLSearchParams> {
  const bytes = await readBytes(request, JSON_LIMIT, 'This form is too large.');
  return new URLSearchParams(bytes.toString('utf8'));
}

/** Takes what the sender still sends, so that it gets to see the answer. */
export async function discardRest(request: IncomingMessage): Promise<void> {
  if (request.readableEnded) return;
  for await (const _piece of chunks(request)) {
    // Nothing is kept.
  }
}

async function* chunks(request: IncomingMessage): AsyncGenerator<Buffer> {
  let length = 0;
  for await (const piece of request) {
    length += piece.length;
    if (length > DISCARD_LIMIT) throw new Error('A request went on without end.');
    yield piece;
  }
}
