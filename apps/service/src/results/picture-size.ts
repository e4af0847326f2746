import type { CreateImageSettings, CreateVideoSettings } from '@varnok/desktop/shared/service-records';

export interface Size {
  width: number;
  height: number;
}

/** Of the longer side. */
const PICTURE_PIXELS: Record<CreateImageSettings['resolution'], number> = { '1K': 1024, '2K': 2048, '4K': 4096 };
/** Of the shorter side. */
const VIDEO_PIXELS: Record<CreateVideoSettings['resolution'], number> = { '480p': 480, '768p': 768 };
/** Models compute in blocks of this size. */
const BLOCK = 16;
/** Nothing that is offered is longer than this. */
const LONGEST_RATIO = 3;

export function pictureSize(ratio: string, resolution: CreateImageSettings['resolution']): Size {
  const proportion = readRatio(ratio);
  const longer = PICTURE_PIXELS[resolution];
  return inBlocks(longer * Math.min(1, proportion), longer / Math.max(1, proportion));
}

export function videoSize(ratio: string, resolution: CreateVideoSettings['resolution']): Size {
  const proportion = readRatio(ratio);
  const shorter = VIDEO_PIXELS[resolution];
  return inBlocks(shorter * Math.max(1, proportion), shorter / Math.min(1, proportion));
}

/** Width by height of "16:9"; a square for anything else. */
function readRatio(text: string): number {
  const [, width, height] = /^(\d{1,2}):(\d{1,2})$/.exec(text) ?? [];
  const proportion = Number(width) / Number(height);
  return proportion >= 1 / LONGEST_RATIO && proportion <= LONGEST_RATIO ? proportion : 1;
}

const inBlocks = (width: number, height: number): Size => ({
  width: Math.round(width / BLOCK) * BLOCK,
  height: Math.round(height / BLOCK) * BLOCK,
});
