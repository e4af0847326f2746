import type { SentImage } from '@varnok/desktop/shared/code-records';
import type { AttachedFile, Mention } from '@varnok/desktop/shared/session-records';
import type { QueuedAppshot } from '@varnok/shell/appshots/appshot-queue';
import { appshotNote, appshotToText } from '@varnok/shell/appshots/appshot-text';
import type { DraftImage } from '../composer/attachments/image-drafts';
import { APPSHOT_FILE_PREFIX, COMMENT_FILE_PREFIX, inlineTextFile } from '../records/text-attachments';
import { type BrowserComment, browserCommentText } from './comment-text';

/** What goes with a draft beside its text, pictures and files. */
export interface DraftCaptures {
  shots: readonly QueuedAppshot[];
  comments: readonly BrowserComment[];
}

export interface MessageParts {
  images: SentImage[];
  files: AttachedFile[];
}

/** Appshots, then comments: each as a text file, and as a picture where there is one. */
export function captureParts({ shots, comments }: DraftCaptures): MessageParts {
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

/**
 * The pictures of the draft as the agent gets them. `prior` pictures come before
 * them in the message. Fails with a sentence for the user.
 */
export async function pictureParts(
  images: readonly DraftImage[],
  _prior: number,
  mentions: Readonly<Record<string, Mention>>,
): Promise<MessageParts> {
  return {
    images: images.map(({ id, mime, data, name }) => {
      const mention = mentions[id];
      return { mime, data, name, ...(mention && { mention }) };
    }),
    files: [],
  };
}
