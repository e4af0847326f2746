import { isAttachmentBlock } from './composer-tokens';
import {
  type ComposerSegment,
  type ComposerValue,
  segmentsToValue,
  validateComposerValue,
  valueToLabelText,
  valueToSegments,
} from './composer-value';

export const COMPOSER_CLIPBOARD_TYPE = 'application/x-varnok-code-value+json';

/** Attachments become their names: they belong to their draft. */
function segmentsToClipboardValue(segments: readonly ComposerSegment[]): ComposerValue {
  return segmentsToValue(segments, isAttachmentBlock);
}

export function writeComposerClipboard(data: Pick<DataTransfer, 'setData'>, value: ComposerValue) {
  const copied = segmentsToClipboardValue(valueToSegments(value));
  data.setData('text/plain', valueToLabelText(copied));
  if (copied.blocks.length > 0) data.setData(COMPOSER_CLIPBOARD_TYPE, JSON.stringify(copied));
}

/** Any program can write the clipboard, so nothing but a sound value counts. */
export function readComposerClipboard(data: Pick<DataTransfer, 'getData'>): ComposerValue | undefined {
  const text = data.getData(COMPOSER_CLIPBOARD_TYPE);
  if (text === '') return undefined;
  try {
    const value: unknown = JSON.parse(text);
    return validateComposerValue(value) && !value.blocks.some(isAttachmentBlock) ? value : undefined;
  } catch {
    return undefined;
  }
}
