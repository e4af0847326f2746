import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import { type ComposerValue, type DraftDocument, sameValue } from '../message/composer-value';
import {
  documentBlocks,
  imageBlocks,
  type MentionedBlock,
  messageBlocks,
  valueFromMentions,
} from '../message/sent-blocks';

/** The text of a message that was taken back, with its tokens. */
export function restoredValue({ text, goal, offset, skills, files, images, attached }: RestoreDraft): ComposerValue {
  const mentions: MentionedBlock[] = [
    ...messageBlocks(skills, undefined),
    ...(files ?? [])
      .filter(({ uri }) => !uri.startsWith('data:'))
      .map(({ uri, name, mention }): MentionedBlock => ({ block: { kind: 'file', file: { uri, name } }, mention })),
    ...(images ?? []).flatMap(({ mention }) => imageBlocks(mention)),
    ...documentBlocks(attached ?? []),
  ];
  return valueFromMentions(text, mentions, goal, offset);
}

/** Whether a draft is still what was put into it, with nothing written or attached since. */
export function holdsRestored(
  restored: RestoreDraft,
  value: ComposerValue,
  { images, documents }: { images: readonly unknown[]; documents: readonly DraftDocument[] },
): boolean {
  return (
    sameValue(value, restoredValue(restored)) &&
    images.length === (restored.images?.length ?? 0) &&
    documents.length === (restored.attached?.length ?? 0)
  );
}
