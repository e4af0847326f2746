import type { RestoreDraft, SentImage } from '@varnok/desktop/shared/code-records';
import type { MessageFile, UserMessage } from '@varnok/desktop/shared/session-records';
import { attachedDocuments, IMAGE_MARKS, inlineText, otherFiles, pictures } from './attachments';

const MARKED_NAME = 'varnok-marks-v2:';
/** A view of a marked picture that the page makes anew when it is sent. */
const DERIVED_NAME = 'varnok-visual-v1:reference';

/** The name under which the page finds the marks of a sent picture again. */
export const markedName = ({ name, marks }: SentImage) =>
  marks === undefined ? name : MARKED_NAME + JSON.stringify([name, marks]);

/** A sent message as the draft it was. */
export function restoredDraft(message: UserMessage): RestoreDraft {
  const goal = /<untrusted_objective>\n([\s\S]*?)\n<\/untrusted_objective>/.exec(message.text)?.[1];
  const isGoal = message.metadata?.source === 'goal' && goal !== undefined;
  const files = otherFiles(message);
  const named = files.flatMap(({ uri, name, mention }) =>
    uri && !uri.startsWith('data:') ? [{ uri, name, ...(mention ? { mention } : {}) }] : [],
  );
  return {
    text: isGoal ? goal.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&') : message.text,
    ...(isGoal ? { goal: true } : {}),
    offset: 0,
    skills: message.skills ?? [],
    files: named,
    images: pictures(message)
      .slice(captureCount(files, pictures(message)))
      .flatMap(draftImage),
    attached: attachedDocuments(files),
  };
}

function draftImage({ name, mime, data, mention }: MessageFile): SentImage[] {
  if (!mime || data === undefined || name === DERIVED_NAME) return [];
  const image = { mime, data, ...(mention ? { mention } : {}) };
  if (!name.startsWith(MARKED_NAME)) return [{ ...image, name }];
  try {
    const [own, marks]: unknown[] = JSON.parse(name.slice(MARKED_NAME.length));
    if (typeof own === 'string') return [{ ...image, name: own, marks }];
  } catch {
    // A name that merely looks like one with marks.
  }
  return [{ ...image, name }];
}

/**
 * Pictures of windows and web pages come first and belong to captures that a
 * draft can't take back. Their number stands in the index of marks; without one,
 * each window has a picture, and a page's comment has one when it names it.
 */
function captureCount(files: readonly MessageFile[], images: readonly MessageFile[]): number {
  const index = files.find(({ name }) => name === IMAGE_MARKS);
  const told = index && /^Visual parts 1 through (\d+) are appshots/m.exec(inlineText(index) ?? '');
  if (told) return Number(told[1]);
  if (index) return 0;
  const comments = files.filter(({ name }) => /^Browser comment \d/.test(name)).map((file) => inlineText(file) ?? '');
  let count = files.filter(({ name }) => /^Appshot \d/.test(name)).length;
  for (const text of comments) {
    const name = images[count]?.name.replace(/\.png$/, '');
    if (name && text.includes(name)) count++;
  }
  return count;
}
