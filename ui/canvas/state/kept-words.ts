import { isRecord } from '@varnok/desktop/shared/values';
import { persistent } from '@varnok/shell/lib/storage';
import type { DraftText } from './canvas-state';

/** What somebody is writing on a canvas. */
export interface WrittenWords {
  readonly box: DraftText;
  /** Of the text in which they write, if it was there already. The box is for when it is gone. */
  readonly layerId?: string;
}

const KEY = 'varnok-canvas-words:';

/** Keeps them beyond a crash, until they are in the document. */
export function keepWords(canvasId: string, words: WrittenWords) {
  if (words.box.text.trim()) persistent.writeJson(KEY + canvasId, words);
  else releaseWords(canvasId);
}

export function releaseWords(canvasId: string) {
  persistent.remove(KEY + canvasId);
}

export function keptWords(canvasId: string): WrittenWords | undefined {
  const stored = persistent.readJson(KEY + canvasId);
  if (!isRecord(stored) || !isDraftText(stored.box)) return undefined;
  const { box, layerId } = stored;
  return { box, ...(typeof layerId === 'string' && { layerId }) };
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
