import type {
  ChatGeneratedFile,
  ChatSnapshot,
  ChatUpload,
  FileReference,
} from '@varnok/desktop/shared/service-records';
import type { ChatState } from './chat-state';

export const isImage = ({ kind }: { kind?: string | undefined }) => kind === undefined || kind === 'image';

/** What the messages tell of a file. */
export function findFile(
  snapshot: ChatSnapshot | null,
  { id }: FileReference,
): ChatUpload | ChatGeneratedFile | undefined {
  for (const { attachments, files = [] } of snapshot?.messages ?? []) {
    const file = [...attachments, ...files].find((one) => one.id === id);
    if (file) return file;
  }
  return undefined;
}

/** The next message, or what it continues, has a picture in it. */
export function hasImages({ composer, file, snapshot }: ChatState): boolean {
  const { context, attachments } = composer;
  const isPicture = (reference: FileReference) => {
    const found = findFile(snapshot, reference);
    return reference.kind === 'generated' || (found !== undefined && isImage(found));
  };
  return (
    context?.kind === 'generated' ||
    (context !== undefined && file?.record?.kind === 'image') ||
    attachments.some(isImage) ||
    (snapshot?.messages.some((message) => {
      return message.attachments.some(isImage) || (message.file_context && isPicture(message.file_context));
    }) ??
      false)
  );
}

/** The chosen model can't take the next message. "Auto" always finds one that can. */
export function isIncompatible(state: ChatState): boolean {
  const { models, selection, composer } = state;
  const model = models.find(({ id }) => id === selection.model);
  if (!model) return false;
  const needsTools = selection.search || composer.parts.some(({ type }) => type === 'image' || type === 'video');
  return model.unavailable === true || (!model.tools && needsTools) || (!model.vision && hasImages(state));
}
