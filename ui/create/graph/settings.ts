import {
  type CreateImageSettings,
  type CreateNode,
  type CreateVideoSettings,
  clipResolutions,
  imageAspectRatios,
  inputModes,
  pictureModels,
  pictureResolutions,
  qualities,
} from '@varnok/desktop/shared/service-records';
import { booleanOr, oneOf } from '@varnok/desktop/shared/values';

export const videoAspectRatios = ['9:16', '2:3', '3:4', '1:1', '4:3', '3:2', '16:9', '21:9'] as const;
/** Seconds before the end of a clip at which the next one may begin. */
export const frameOffsets = [0, 0.25, 0.5, 1] as const;

const LONGEST_CLIP = 15;

const shortestDuration = (resolution: CreateVideoSettings['resolution']) => (resolution === '480p' ? 4 : 2);
/** Seconds that a clip may last. */
export function durationsOf(resolution: CreateVideoSettings['resolution']): number[] {
  const least = shortestDuration(resolution);
  return Array.from({ length: LONGEST_CLIP - least + 1 }, (_, at) => least + at);
}

/** What was chosen for a picture, and the usual for everything else. */
export function imageSettingsOf({ settings }: Pick<CreateNode, 'settings'>): CreateImageSettings {
  const chosen: Record<string, unknown> = { ...settings };
  return {
    model: oneOf(pictureModels, chosen.model) ?? 'ambrel',
    aspectRatio: oneOf(imageAspectRatios, chosen.aspectRatio) ?? '1:1',
    resolution: oneOf(pictureResolutions, chosen.resolution) ?? '1K',
    quality: oneOf(qualities, chosen.quality) ?? 'medium',
    transparent: booleanOr(chosen.transparent, false),
  } satisfies Record<keyof CreateImageSettings, unknown>;
}

/** The same for a clip. */
export function videoSettingsOf({ settings }: Pick<CreateNode, 'settings'>): CreateVideoSettings {
  const chosen: Record<string, unknown> = { ...settings };
  const resolution = oneOf(clipResolutions, chosen.resolution) ?? '768p';
  const duration = Number.isInteger(chosen.duration) ? Number(chosen.duration) : 5;
  const frameOffset = frameOffsets.find((offset) => offset === chosen.frameOffset);
  return {
    duration: Math.min(LONGEST_CLIP, Math.max(shortestDuration(resolution), duration)),
    resolution,
    aspect_ratio: oneOf(videoAspectRatios, chosen.aspect_ratio) ?? '16:9',
    mode: oneOf(inputModes, chosen.mode) ?? 'text',
    ...(frameOffset === undefined ? {} : { frameOffset }),
  };
}

export const settingsOf = (node: Pick<CreateNode, 'kind' | 'settings'>) =>
  node.kind === 'video' ? videoSettingsOf(node) : imageSettingsOf(node);

export const aspectRatioOf = (node: CreateNode) =>
  node.kind === 'video' ? videoSettingsOf(node).aspect_ratio : imageSettingsOf(node).aspectRatio;
