import { PRIORITY_PROFILES } from '@varnok/desktop/shared/code-records';
import {
  type ChatSendRequest,
  type CreateImageSettings,
  clipResolutions,
  inputModes,
  longestMessage,
  pictureModels,
  pictureResolutions,
  qualities,
} from '@varnok/desktop/shared/service-records';
import * as v from 'valibot';
import { Refusal } from '../http/answer';

const MOST_FILES = 4;
/** The page knows this sentence. */
export const TOO_LARGE = 'This message is too large. Shorten it or remove some attachments.';

const id = v.pipe(v.string(), v.regex(/^[\w-]{1,64}$/));
const ids = v.pipe(v.array(id), v.maxLength(MOST_FILES));
const text = v.pipe(v.string(), v.maxLength(longestMessage));
const shortText = v.pipe(v.string(), v.maxLength(200));

export const imageSettings = v.object({
  model: v.fallback(v.picklist(pictureModels), 'ambrel'),
  aspectRatio: v.fallback(shortText, '1:1'),
  resolution: v.fallback(v.picklist(pictureResolutions), '1K'),
  quality: v.fallback(v.picklist(qualities), 'medium'),
  transparent: v.fallback(v.boolean(), false),
} satisfies Record<keyof CreateImageSettings, unknown>);
export const videoSettings = v.object({
  duration: v.fallback(v.pipe(v.number(), v.minValue(2), v.maxValue(15)), 5),
  resolution: v.fallback(v.picklist(clipResolutions), '768p'),
  aspect_ratio: v.fallback(shortText, '16:9'),
  mode: v.fallback(v.picklist(inputModes), 'text'),
});

const part = v.variant('type', [
  v.object({ type: v.literal('text'), text }),
  v.object({ type: v.literal('file'), id }),
  v.object({ type: v.literal('image'), options: v.object({ ...imageSettings.entries, references: ids }) }),
  v.object({ type: v.literal('video'), options: v.object({ ...videoSettings.entries, reference_ids: ids }) }),
]);

const sendRequest = v.object({
  key: id,
  text,
  attachments: ids,
  selection: v.object({
    model: shortText,
    effort: shortText,
    profile: v.fallback(v.picklist(PRIORITY_PROFILES), 'balanced'),
    search: v.fallback(v.boolean(), true),
  }),
  fileContext: v.optional(v.object({ id, kind: id })),
  parts: v.optional(v.pipe(v.array(part), v.maxLength(1000)), []),
  retry: v.optional(id),
} satisfies Record<keyof ChatSendRequest, unknown>);

export type SendRequest = v.InferOutput<typeof sendRequest>;

/** Reads a `ChatSendRequest`. */
export function readSendRequest(body: unknown): SendRequest {
  const { success, output, issues } = v.safeParse(sendRequest, body);
  if (success) return output;
  if (issues.some(({ requirement }) => requirement === longestMessage)) throw new Refusal(413, TOO_LARGE, 'TOO_LARGE');
  throw new Refusal(400, 'The request couldn’t be processed. Try again.', 'BAD_REQUEST');
}
