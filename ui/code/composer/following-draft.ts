import type { ComposerAttachments, TakenAttachments } from './attachments/use-attachments';
import type { Draft } from './use-draft';
import { type ComposerValue, EMPTY_COMPOSER_VALUE } from './value/composer-value';

interface Departure {
  draft: Pick<Draft, 'read' | 'set'>;
  attachments: Pick<ComposerAttachments, 'take' | 'detach'>;
}

/**
 * Its first message gives a conversation a draft of its own, in another dock.
 * What was typed since then belongs to the conversation and follows it there;
 * the id of the message tells which one that is.
 */
const departures = new Map<string, Departure>();

export function leaveForSession(message: string, departure: Departure) {
  departures.set(message, departure);
}

/** The message was refused: its conversation stays where it is. */
export function stayInDraft(message: string) {
  departures.delete(message);
}

/** What follows a message into the dock of another draft; nothing for the dock that sent it. */
export function takeFollowing(
  message: string,
  { draft }: Departure,
): (TakenAttachments & { value: ComposerValue }) | undefined {
  const departure = departures.get(message);
  if (!departure || departure.draft.read === draft.read) return undefined;
  departures.delete(message);
  const value = departure.draft.read();
  const taken = departure.attachments.take();
  departure.draft.set(EMPTY_COMPOSER_VALUE);
  departure.attachments.detach(taken);
  // The addresses of its pictures ended with the old dock.
  const images = taken.images.map((image) => ({ ...image, url: `data:${image.mime};base64,${image.data}` }));
  return { value, images, documents: taken.documents };
}
