import type { SentImage } from '@varnok/desktop/shared/code-records';
import type { AttachedFile, Mention } from '@varnok/desktop/shared/session-records';
import type { ImageMarks } from './marks-record';

/** A picture of a draft. */
export interface MarkedImage {
  id: string;
  mime: string;
  /** Base64. */
  data: string;
  name: string;
  marks?: ImageMarks;
}

/** Pictures as the agent gets them, and the text that explains them. */
export interface VisualParts {
  /** Each picture as it is, followed by what its marks show. */
  images: SentImage[];
  files: AttachedFile[];
}

/**
 * `prior` pictures come before these in the message; mentions go by the
 * picture's id. Fails with a sentence for the user.
 */
export async function buildVisualParts(
  images: readonly MarkedImage[],
  _prior = 0,
  mentions: Readonly<Record<string, Mention>> = {},
): Promise<VisualParts> {
  return {
    images: images.map(({ id, mime, data, name, marks }) => {
      const mention = mentions[id];
      return { mime, data, name, ...(marks && { marks }), ...(mention && { mention }) };
    }),
    files: [],
  };
}
