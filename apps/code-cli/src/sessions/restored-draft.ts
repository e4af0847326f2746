import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import {
  COMMENT_FILE_PREFIX,
  isCaptureFile,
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

/** A sent message as the draft it was; captures of windows and web pages come back as mere pictures. */
export function restoredDraft(message: UserMessage): RestoreDraft {
  const objective = objectiveOf(message);
  const files = otherFiles(message);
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
    images: pictures(message).flatMap((image, at) => draftImage(image, paths.get(at + 1))),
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
