import { isRecord } from '@varnok/desktop/shared/values';
import { persistent } from '@varnok/shell/lib/storage';
import type { DraftText } from './canvas-state';

/** What somebody is writing on a canvas: in a new box, or in a text that is there already. */
export type WrittenWords = { readonly box: DraftText } | { readonly layerId: string; readonly text: string };

const KEY = 'varnok-canvas-words:';

/** Keeps them beyond a crash, until they are in the document. */
export function keepWords(canvasId: string, words: WrittenWords) {
  const { text } = 'box' in words ? words.box : words;
  if (text.trim()) persistent.writeJson(KEY + canvasId, words);
  else releaseWords(canvasId);
}

export function releaseWords(canvasId: string) {
  persistent.remove(KEY + canvasId);
}

export function keptWords(canvasId: string): WrittenWords | undefined {
  const stored = persistent.readJson(KEY + canvasId);
  if (!isRecord(stored)) return undefined;
  const { box, layerId, text } = stored;
  if (typeof layerId === 'string' && typeof text === 'string') return { layerId, text };
  return isDraftText(box) ? { box } : undefined;
}

function isDraftText(value: unknown): value is DraftText {
  if (!isRecord(value)) return false;
  const { targetFrameId, width, x, y, pageX, pageY, color, text } = value;
  return (
    (targetFrameId === null || typeof targetFrameId === 'string') &&
    (width === undefined || typeof width === 'number') &&
    [x, y, pageX, pageY].every((place) => typeof place === 'number') &&
    [color, text].every((part) => typeof part === 'string')
  );
}
