import { askServer, listServerModels, type ModelServer, modelServer } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import { makesPictures } from '@varnok/common/server-models';
import { withTimeLimit } from '@varnok/common/time-limit';
import type { CreateImageSettings } from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import sharp from 'sharp';
import { pictureType } from '../files/file-types';
import { openPicture } from '../files/open-picture';
import { captions, colours } from './drawn-words';
import { pictureSize } from './picture-size';
import { wholeBody } from './whole-body';

export interface PictureRequest {
  prompt: string;
  settings: CreateImageSettings;
  /** PNG, JPEG or WebP pictures to start from. */
  references: Buffer[];
}
export interface Picture {
  content: Buffer;
  mime: string;
  width: number;
  height: number;
}
export type MakePicture = (request: PictureRequest, signal: AbortSignal) => Promise<Picture>;

/** The pictures to start from can't be used, though others can be made. */
export class EditingMissing extends Error {
  override message = 'The picture model can’t work from other pictures.';
}

const LIMIT_MS = 10 * 60_000;
const MOST_BYTES = 64 * 1024 * 1024;
const NOTE = 'Made without a picture model';

/** A picture of the model server; where it makes none, one that says so. */
export const makePicture: MakePicture = async (request, signal) => {
  const server = modelServer();
  const content = server && (await askForPicture(server, request, withTimeLimit(signal, LIMIT_MS)));
  return readPicture(content ?? (await drawPicture(request)));
};

async function drawPicture({ prompt, settings, references }: PictureRequest): Promise<Buffer> {
  const size = pictureSize(settings.aspectRatio, settings.resolution);
  const [reference] = references;
  const ground = settings.transparent
    ? sharp({ create: { ...size, channels: 4, background: { r: 0, g: 0, b: 0, alpha: 0 } } })
    : openPicture(reference ?? colours(prompt, size)).resize({ ...size, fit: 'cover' });
  const words = captions(prompt || 'A picture', NOTE, size, reference && !settings.transparent ? 'below' : 'middle');
  return ground
    .composite([{ input: words }])
    .webp({ quality: 88 })
    .toBuffer();
}

/** What comes from outside is decoded once before it is kept. */
async function readPicture(content: Buffer): Promise<Picture> {
  const mime = pictureType(content);
  try {
    if (!mime) throw new Error('No type that can be shown');
    const { info } = await openPicture(content).raw().toBuffer({ resolveWithObject: true });
    return { content, mime, width: info.width, height: info.height };
  } catch {
    throw unreadable();
  }
}

const unreadable = () => new Error('The model server sent no picture that can be shown. Try again.');

/** Left out, all or those it names, when a server refuses them. */
const OPTIONAL = ['response_format', 'size', 'quality', 'background', 'n'];

/** Nothing when the server makes no pictures. */
async function askForPicture(server: ModelServer, request: PictureRequest, signal: AbortSignal) {
  const { prompt, settings, references } = request;
  const rows = await listServerModels(server, signal).catch(() => []);
  signal.throwIfAborted();
  const models = rows.filter(makesPictures).map(({ id }) => String(id));
  const model = (settings.model === 'orlith' ? models[1] : undefined) ?? models[0];
  const { width, height } = pictureSize(settings.aspectRatio, settings.resolution);
  const members: Record<string, string | number> = {
    ...(model ? { model } : {}),
    prompt,
    n: 1,
    size: `${width}x${height}`,
    quality: settings.quality === 'extra_high' || settings.quality === 'maximum' ? 'high' : settings.quality,
    ...(settings.transparent ? { background: 'transparent' } : {}),
    response_format: 'b64_json',
  };
  let first: unknown;
  for (;;) {
    try {
      const answer = await (references.length > 0
        ? askServer(server, '/images/edits', formOf(members, references), signal)
        : askServer(server, '/images/generations', members, signal));
      if (!answer) throw unreadable();
      const content = await contentOf(answer, server, signal);
      // Some servers answer anything with a friendly page.
      if (!content && !model) return undefined;
      if (!content) throw new Error('The model server sent no picture. Try again.');
      return content;
    } catch (error) {
      signal.throwIfAborted();
      const { status, body = '' } = (error instanceof ModelError && error.failure.response) || {};
      const isMissing = status === 404 || status === 405 || status === 501;
      if (isMissing && references.length > 0 && (await makesAny(server, model, signal))) throw new EditingMissing();
      if (isMissing && !model) return undefined;
      const left = OPTIONAL.filter((name) => name in members);
      if ((status !== 400 && status !== 422) || left.length === 0) throw first ?? error;
      first ??= error;
      const named = left.filter((name) => body.includes(name));
      for (const name of named.length > 0 ? named : left) delete members[name];
    }
  }
}

/** An empty request tells whether the place exists, and makes nothing. */
async function makesAny(server: ModelServer, model: string | undefined, signal: AbortSignal): Promise<boolean> {
  if (model) return true;
  try {
    await askServer(server, '/images/generations', {}, signal);
    return false;
  } catch (error) {
    const status = error instanceof ModelError ? error.failure.response?.status : undefined;
    return status === 400 || status === 422;
  }
}

function formOf(members: Record<string, string | number>, references: readonly Buffer[]): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(members)) form.set(name, String(value));
  for (const [index, reference] of references.entries()) {
    const type = pictureType(reference) ?? 'image/png';
    const file = new Blob([new Uint8Array(reference)], { type });
    form.append(references.length > 1 ? 'image[]' : 'image', file, `picture-${index + 1}.${type.slice(6)}`);
  }
  return form;
}

async function contentOf(answer: Record<string, unknown>, server: ModelServer, signal: AbortSignal) {
  const [entry] = Array.isArray(answer.data) ? answer.data : [];
  if (!isRecord(entry)) return undefined;
  if (typeof entry.b64_json === 'string') return Buffer.from(entry.b64_json.replace(/^data:[^,]*,/, ''), 'base64');
  if (typeof entry.url !== 'string' || !URL.canParse(entry.url, server.base)) return undefined;
  const url = new URL(entry.url, server.base);
  if (!/^(https?|data):$/.test(url.protocol)) return undefined;
  const response = await fetch(url, { signal });
  if (!response.ok) return undefined;
  const content = await wholeBody(response, MOST_BYTES);
  if (!content) throw unreadable();
  return content;
}
