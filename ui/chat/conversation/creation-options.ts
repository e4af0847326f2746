import type { ChatImageOptions, ChatPart, ChatVideoOptions } from '@varnok/desktop/shared/service-records';
import { defaultVideoSettings, maxImageReferences } from '@varnok/shell/lib/chat-session';

/** Asks for a picture or a video. A message has one at most. */
export type CreationPart = Extract<ChatPart, { type: 'image' | 'video' }>;

export const imageReferenceLimitText = 'Use up to four image references. Remove a reference before adding another.';

const imageDefaults: ChatImageOptions = {
  model: 'ambrel',
  aspectRatio: '1:1',
  resolution: '1K',
  quality: 'medium',
  transparent: false,
  references: [],
};

export const isCreation = (part: ChatPart): part is CreationPart => part.type === 'image' || part.type === 'video';

export const referencesOf = (part: CreationPart): readonly string[] =>
  part.type === 'image' ? part.options.references : part.options.reference_ids;

const videoModes: readonly ChatVideoOptions['mode'][] = ['text', 'first_frame', 'references'];

/** The same request about other pictures. A video begins with a single one and is free with several. */
export function withReferences(part: CreationPart, references: readonly string[]): CreationPart {
  if (part.type === 'image') return { type: 'image', options: { ...part.options, references: [...references] } };
  const mode = videoModes[Math.min(references.length, 2)] ?? 'text';
  return { type: 'video', options: { ...part.options, reference_ids: [...references], mode } };
}

export function newCreation(type: CreationPart['type'], references: readonly string[]): CreationPart {
  const part: CreationPart =
    type === 'image'
      ? { type, options: imageDefaults }
      : { type, options: { ...defaultVideoSettings, reference_ids: [] } };
  return withReferences(part, references);
}

/** Nothing when there would be too many. */
export function mergeReferences(current: readonly string[], added: readonly string[]): string[] | undefined {
  const merged = [...new Set([...current, ...added])];
  return merged.length > maxImageReferences ? undefined : merged;
}

/** What a request for a picture is called in the text of a message. */
export function imageActionLabel(references: readonly string[]): string {
  const { length } = references;
  return length === 0 ? 'Create image' : `Create image · ${length} reference${length === 1 ? '' : 's'}`;
}

export const creationLabel = (part: CreationPart) =>
  part.type === 'image' ? imageActionLabel(part.options.references) : 'Create video';
