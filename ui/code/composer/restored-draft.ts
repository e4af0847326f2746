import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import { type ComposerValue, type DraftDocument, sameValue } from './value/composer-value';
import { imageMentionId, type MentionedBlock, valueFromMentions } from './value/sent-blocks';

/** The text of a message that was taken back, with its tokens. */
export function restoredValue({ text, goal, offset, skills, files, images, attached }: RestoreDraft): ComposerValue {
  const mentions: MentionedBlock[] = [
    ...(skills ?? []).map(({ id, name, path, mention }): MentionedBlock => {
      return { block: { kind: 'skill', skill: { id, name: name || id, ...(path && { path }) } }, mention };
    }),
    ...(files ?? [])
      .filter(({ uri }) => !uri.startsWith('data:'))
      .map(({ uri, name, mention }): MentionedBlock => ({ block: { kind: 'file', file: { uri, name } }, mention })),
    ...(images ?? []).flatMap(({ mention }): MentionedBlock[] =>
      mention
        ? [{ block: { kind: 'attachment-image', id: imageMentionId(mention), name: mention.text }, mention }]
        : [],
    ),
    ...(attached ?? []).flatMap(({ mention, path, name, size }): MentionedBlock[] =>
      mention ? [{ block: { kind: 'attachment-file', file: { path, name, size } }, mention }] : [],
    ),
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
