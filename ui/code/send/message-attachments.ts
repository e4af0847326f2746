import type { SentImage } from '@varnok/desktop/shared/code-records';
import { APPSHOT_FILE_PREFIX, COMMENT_FILE_PREFIX } from '@varnok/desktop/shared/message-texts';
import type { AttachedFile, SkillRef } from '@varnok/desktop/shared/session-records';
import { appshotNote, appshotToText } from '@varnok/shell/appshots/appshot-text';
import { desktop } from '@varnok/shell/bridge';
import { base64ToBytes } from '@varnok/shell/lib/base64';
import type { Attachments } from '../drafts/draft-state';
import { buildVisualParts } from '../images/visual-parts';
import type { SendPayload } from '../message/payload';
import { attachedFileLists, inlineTextFile } from '../records/text-attachments';
import { browserCommentText } from './comment-text';

interface MessageParts {
  images: SentImage[];
  files: AttachedFile[];
}

/** What the Code host gets of a message, whichever way it goes. */
export interface MessageContent extends MessageParts {
  text: string;
  skills: SkillRef[];
  computer?: true;
}

const MAX_FILES = 50;

/** Fails with a sentence for the user when the message can't carry all of it. */
export async function messageContent(payload: SendPayload, taken: Attachments): Promise<MessageContent> {
  const { images, documents, shots, comments, ...others } = taken;
  // Whatever isn't sent is lost with the draft.
  others satisfies Record<string, never>;
  const captured = captureParts({ shots, comments });
  const captures = await Promise.all(captured.images.map(fileOf));
  const own = await Promise.all(images.map(async (image) => ({ ...image, path: await fileOf(image) })));
  const pictures = await buildVisualParts(own, captures, payload.imageMentions);
  const files = [
    ...payload.files,
    ...captured.files,
    ...pictures.files,
    ...attachedFileLists([...documents, ...payload.documents]),
  ];
  if (files.length > MAX_FILES) throw new Error('Too many attachments. Remove a file or split the message.');
  return {
    text: payload.text,
    images: [...captured.images, ...pictures.images],
    files,
    skills: payload.skills,
    ...(payload.computer && { computer: true }),
  };
}

/** An agent that is to use a picture needs its file. What was pasted or captured has none yet; others are gone since. */
async function fileOf({ path, name, data }: { path?: string; name: string; data: string }) {
  const { files } = desktop;
  try {
    if (path && (await isThere(path))) return path;
    return await files.save(name, base64ToBytes(data));
  } catch {
    // The agent sees it all the same.
    return undefined;
  }
}

async function isThere(path: string): Promise<boolean> {
  await desktop.files.grant(path);
  return desktop.files.info(path).then(
    () => true,
    () => false,
  );
}

/** Appshots, then comments: each as a text file, and as a picture where there is one. */
function captureParts({ shots, comments }: Pick<Attachments, 'shots' | 'comments'>): MessageParts {
  return {
    images: [
      ...shots.map(({ app, image }) => pngImage(app, image)),
      ...comments.flatMap(({ selector, image }) =>
        image === null ? [] : [pngImage(selector.split(' > ').at(-1) ?? selector, image)],
      ),
    ],
    files: [
      ...shots.map((shot, at) =>
        inlineTextFile(
          `${APPSHOT_FILE_PREFIX} ${at + 1} · ${shot.app}.txt`,
          `${appshotNote}\n\n${appshotToText(shot)}`,
        ),
      ),
      ...comments.map((comment, at) =>
        inlineTextFile(`${COMMENT_FILE_PREFIX} ${at + 1}.txt`, browserCommentText(comment)),
      ),
    ],
  };
}

function pngImage(name: string, data: string): SentImage {
  return { mime: 'image/png', data, name: `${name}.png` };
}
