import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { type ComposerValue, sameValue } from '../message/composer-value';
import {
  documentBlocks,
  imageBlocks,
  type MentionedBlock,
  messageBlocks,
  valueFromMentions,
} from '../message/sent-blocks';
import { restoredImage } from './attached-files';
import type { Attachments } from './draft-state';
import type { DraftImage } from './image-drafts';

export type ReturnedMessage = NonNullable<SessionView['returned']>[number];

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

/** A message that never had its turn, with ids for its pictures that hold beside those of others. */
export function returnedMessage({ id, draft }: ReturnedMessage): { value: ComposerValue; images: DraftImage[] } {
  const idOf = (image: string) => `${id}:${image}`;
  const { text, blocks } = restoredValue(draft);
  return {
    value: {
      text,
      blocks: blocks.map((block) => (block.kind === 'attachment-image' ? { ...block, id: idOf(block.id) } : block)),
    },
    images: (draft.images ?? []).flatMap((sent, at) =>
      restoredImage(sent).map((image) => ({ ...image, id: idOf(image.inline ? image.id : String(at)) })),
    ),
  };
}

/** Whether a draft is still what was put into it, with nothing written or attached since. */
export function holdsRestored(
  restored: RestoreDraft,
  value: ComposerValue,
  { images, documents, shots, comments }: Attachments,
): boolean {
  const { images: sent = [], attached = [] } = restored;
  return (
    sameValue(value, restoredValue(restored)) &&
    picturesOf(images) === picturesOf(sent.flatMap(restoredImage)) &&
    documents.length === attached.length &&
    documents.every(({ path }) => attached.some((file) => file.path === path)) &&
    shots.length + comments.length === 0
  );
}

/** Drawn on, a picture is another one. */
const picturesOf = (images: readonly DraftImage[]) => JSON.stringify(images.map(({ data, marks }) => [data, marks]));
