import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import {
  APPSHOT_FILE_PREFIX,
  COMMENT_FILE_PREFIX,
  isCaptureFile,
  MARKS_INDEX_NAME,
  readCaptureCount,
  readMarkedName,
  VISUAL_REFERENCE_NAME,
} from '@varnok/desktop/shared/message-texts';
import type { MessageFile, UserMessage } from '@varnok/desktop/shared/session-records';
import { attachedDocuments, inlineText, otherFiles, pictureFiles, pictures } from './attachments';

/** What the user wrote, when the message sets a goal. */
export function objectiveOf({ text, metadata }: UserMessage): string | undefined {
  if (metadata?.source !== 'goal') return undefined;
  const objective = /<untrusted_objective>\n([\s\S]*?)\n<\/untrusted_objective>/.exec(text)?.[1];
  return objective?.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&');
}

/**
 * A sent message as the draft it was. Pictures of windows and web pages belong to captures that a draft
 * can't take back; one that stands nowhere else keeps them as mere pictures.
 */
export function restoredDraft(message: UserMessage, keepsCaptures = false): RestoreDraft {
  const objective = objectiveOf(message);
  const files = otherFiles(message);
  const captures = keepsCaptures ? 0 : captureCount(files, pictures(message));
  const paths = pictureFiles(files);
  const named = files.flatMap(({ uri, name, mention }) =>
    uri && !uri.startsWith('data:') ? [{ uri, name, ...(mention ? { mention } : {}) }] : [],
  );
  return {
    // A draft can't take back the comments themselves, which belong to a page as it was; their words it can.
    text: [objective ?? message.text, ...commentsOf(files)].filter(Boolean).join('\n\n'),
    ...(objective === undefined ? {} : { goal: true }),
    offset: 0,
    skills: message.skills ?? [],
    files: named,
    images: pictures(message).flatMap((image, at) => (at < captures ? [] : draftImage(image, paths.get(at + 1)))),
    attached: attachedDocuments(files),
  };
}

type DraftImage = NonNullable<RestoreDraft['images']>[number];

const commentsOf = (files: readonly MessageFile[]) =>
  files.flatMap((file) => (isCaptureFile(file.name, COMMENT_FILE_PREFIX) ? [inlineText(file) ?? ''] : []));

function draftImage({ name, mime, data, mention }: MessageFile, path?: string): DraftImage[] {
  if (!mime || data === undefined || name === VISUAL_REFERENCE_NAME) return [];
  const image = { mime, data, ...(mention ? { mention } : {}), ...(path ? { path } : {}) };
  const marked = readMarkedName(name);
  return [typeof marked?.name === 'string' ? { ...image, name: marked.name, marks: marked.marks } : { ...image, name }];
}

/**
 * Pictures of captures come first. Their number stands in the index of marks; without one,
 * each window has a picture, and a page's comment has one when it names it.
 */
function captureCount(files: readonly MessageFile[], images: readonly MessageFile[]): number {
  const index = files.find(({ name }) => name === MARKS_INDEX_NAME);
  if (index) return readCaptureCount(inlineText(index) ?? '');
  let count = files.filter(({ name }) => isCaptureFile(name, APPSHOT_FILE_PREFIX)).length;
  for (const text of commentsOf(files)) {
    const name = images[count]?.name.replace(/\.png$/, '');
    if (name && text.includes(name)) count++;
  }
  return count;
}
