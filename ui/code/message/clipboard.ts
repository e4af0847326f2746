import { isAttachmentBlock } from './composer-tokens';
import {
  type ComposerValue,
  segmentsToValue,
  validateComposerValue,
  valueToLabelText,
  valueToSegments,
} from './composer-value';

export const COMPOSER_CLIPBOARD_TYPE = 'application/x-varnok-code-value+json';

/** What this window copied last, still with its files. A picture belongs to its draft. */
let own: { copied: string; value: ComposerValue } | undefined;

export function writeComposerClipboard(data: Pick<DataTransfer, 'setData'>, value: ComposerValue) {
  const segments = valueToSegments(value);
  // Attachments become their names: no other program may have the agent read a file.
  const copied = segmentsToValue(segments, isAttachmentBlock);
  data.setData('text/plain', valueToLabelText(copied));
  const withFiles = segmentsToValue(segments, ({ kind }) => kind === 'attachment-image');
  if (withFiles.blocks.length === 0) return;
  own = { copied: JSON.stringify(copied), value: withFiles };
  data.setData(COMPOSER_CLIPBOARD_TYPE, own.copied);
}

/** Any program can write the clipboard, so nothing but a sound value counts. */
export function readComposerClipboard(data: Pick<DataTransfer, 'getData'>): ComposerValue | undefined {
  const text = data.getData(COMPOSER_CLIPBOARD_TYPE);
  if (text === '') return undefined;
  if (text === own?.copied) return own.value;
  try {
    const value: unknown = JSON.parse(text);
    return validateComposerValue(value) && !value.blocks.some(isAttachmentBlock) ? value : undefined;
  } catch {
    return undefined;
  }
}
