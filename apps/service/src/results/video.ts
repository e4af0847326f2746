import { inGroups } from '@varnok/common/in-groups';
import type { CreateVideoSettings } from '@varnok/desktop/shared/service-records';
import sharp from 'sharp';
import { openPicture } from '../files/open-picture';
import { captions, colours } from './drawn-words';
import { type Size, videoSize } from './picture-size';
import { writeWebm } from './webm';

export interface VideoRequest {
  prompt: string;
  settings: CreateVideoSettings;
  /** Pictures to start from; the first one may be a frame of a clip that goes on. */
  references: Buffer[];
}
/** Seconds before the last frame at which another clip can go on. */
export const FRAME_OFFSETS = [0, 0.25, 0.5, 1] as const;
export interface Clip extends Size {
  content: Buffer;
  mime: string;
  /** Its pictures at `FRAME_OFFSETS`. */
  frames: Buffer[];
}
export type MakeVideo = (request: VideoRequest, signal: AbortSignal) => Promise<Clip>;

const FRAMES_PER_SECOND = 12;
const NOTE = 'Made without a video model';
/** How much closer the picture comes each second. */
const CLOSER = 0.025;
/** Pictures computed at the same time. */
const TOGETHER = 8;

/** A clip that slowly moves into its first picture, and says that no model made it. */
export const makeClip: MakeVideo = async ({ prompt, settings, references }, signal) => {
  const size = videoSize(settings.aspect_ratio, settings.resolution);
  const [reference] = references;
  const { data, info } = await openPicture(reference ?? colours(prompt, size))
    .resize({ ...size, fit: 'cover' })
    .flatten()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const raw = { width: info.width, height: info.height, channels: info.channels };
  const words = await sharp(captions(prompt || 'A clip', NOTE, size, reference ? 'below' : 'middle'))
    .png()
    .toBuffer();
  const count = Math.max(1, Math.round(settings.duration * FRAMES_PER_SECOND));
  const places = Array.from({ length: count }, (_, index) => index);
  const pictures = await inGroups(places, TOGETHER, (index) => {
    signal.throwIfAborted();
    const zoom = 1 + (CLOSER * index) / FRAMES_PER_SECOND;
    const [width, height] = [Math.round(size.width / zoom), Math.round(size.height / zoom)];
    const left = Math.floor((size.width - width) / 2);
    const top = Math.floor((size.height - height) / 2);
    return sharp(data, { raw })
      .extract({ left, top, width, height })
      .resize({ ...size, fit: 'fill' })
      .composite([{ input: words }])
      .webp({ quality: 70, effort: 0 })
      .toBuffer();
  });
  const at = (offset: number) => pictures[Math.max(0, count - 1 - Math.round(offset * FRAMES_PER_SECOND))];
  return {
    ...size,
    content: writeWebm(pictures, size, FRAMES_PER_SECOND),
    mime: 'video/webm',
    frames: FRAME_OFFSETS.map(at).filter((frame) => frame !== undefined),
  };
};
