import type { RestoreDraft, SentImage } from '@varnok/desktop/shared/code-records';
import { desktop, failure, folderName } from '@varnok/shell/bridge';
import { pastedFiles } from '@varnok/shell/composer/pasted-files';
import { isValidImageMarks } from '../images/marks-record';
import { readMessageImage } from '../images/sent-images';
import { nameText } from '../message/composer-tokens';
import type { DraftDocument } from '../message/composer-value';
import { imageMentionId } from '../message/sent-blocks';
import { type DraftImage, isInlineImageType, MAX_INLINE_IMAGE_BYTES } from './image-drafts';

/** Characters. A longer text would make every key press slow, so it becomes a file that the agent opens. */
const MAX_PASTED_TEXT = 100_000;

/** What a paste attaches; nothing when it goes into the text. */
export function pastedAttachments(data: DataTransfer | null): File[] {
  const files = pastedFiles(data);
  const text = data?.getData('text/plain') ?? '';
  if (files.length > 0 || text.length <= MAX_PASTED_TEXT) return files;
  return [new File([text], 'Pasted text.txt', { type: 'text/plain' })];
}

/** Goes into the message itself; all other files go by their path. */
export function isPicture(file: File): boolean {
  return isInlineImageType(file.type) && file.size <= MAX_INLINE_IMAGE_BYTES;
}

/** Nothing for a file that can't be attached; the user is told why. */
export async function readAttachment(
  file: File,
  notify: (text: string) => void,
): Promise<DraftImage | DraftDocument | undefined> {
  try {
    return isPicture(file) ? await imageOf(file) : await documentOf(file);
  } catch (error) {
    notify(`Couldn't attach ${file.name || 'the file'}. ${failure(error)}`);
    return undefined;
  }
}

async function imageOf(file: File): Promise<DraftImage | undefined> {
  if (!isInlineImageType(file.type)) return undefined;
  return {
    id: crypto.randomUUID(),
    mime: file.type,
    data: await base64Of(file),
    name: nameText(file.name) || 'image',
    url: URL.createObjectURL(file),
    inline: true,
    path: (await desktop.files.pathOf(file)) || undefined,
  };
}

function base64Of(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(typeof reader.result === 'string' ? reader.result.replace(/^[^,]*,/, '') : '');
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

async function documentOf(file: File): Promise<DraftDocument> {
  const { files } = desktop;
  const path =
    (await files.pathOf(file)) ||
    (await files.save(file.name || 'attachment', new Uint8Array(await file.arrayBuffer())));
  await files.grant(path);
  return { path, name: nameText(file.name || folderName(path)) || 'file', size: file.size };
}

type RestoredImage = NonNullable<RestoreDraft['images']>[number];

/** The picture of a sent message, for its draft. */
export function restoredImage({ mime, data, name, marks, mention, path }: RestoredImage): DraftImage[] {
  const read = readMessageImage({ mime, data, name }, true);
  if (!read || !isInlineImageType(mime)) return [];
  const ownMarks = isValidImageMarks(marks) ? marks : read.marks;
  return [
    {
      id: mention ? imageMentionId(mention) : (ownMarks?.id ?? crypto.randomUUID()),
      mime,
      data,
      name: nameText(mention?.text || read.name || '') || 'image',
      inline: mention !== undefined,
      ...(path && { path }),
      ...(ownMarks && { marks: ownMarks }),
      url: `data:${mime};base64,${data}`,
    },
  ];
}

export function hasLostMarks({ mime, data, name, marks }: SentImage): boolean {
  if (marks !== undefined) return !isValidImageMarks(marks);
  return readMessageImage({ mime, data, name }, true)?.hasLostMarks === true;
}
