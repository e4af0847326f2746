import type { FileReference } from '@varnok/desktop/shared/service-records';
import type { ChatState } from './chat-state';

const isImage = ({ kind }: { kind?: string | undefined }) => kind === undefined || kind === 'image';

/** The next message, or what it continues, has a picture in it. */
export function hasImages({ composer, file, snapshot }: ChatState): boolean {
  const messages = snapshot?.messages ?? [];
  const isImageFile = ({ id, kind }: FileReference) =>
    kind === 'generated' ||
    messages.some(({ attachments, files }) =>
      [...attachments, ...(files ?? [])].some((one) => one.id === id && isImage(one)),
    );
  return (
    composer.context?.kind === 'generated' ||
    (composer.context !== undefined && file?.record?.kind === 'image') ||
    composer.attachments.some(isImage) ||
    messages.some(
      ({ attachments, file_context }) => attachments.some(isImage) || (file_context && isImageFile(file_context)),
    )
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
