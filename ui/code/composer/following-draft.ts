import type { ComposerAttachments, TakenAttachments } from './attachments/use-attachments';
import type { Draft } from './use-draft';
import type { ComposerValue } from './value/composer-value';

interface Departure {
  draft: Pick<Draft, 'giveAway'>;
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

/** What follows a message into the dock of its conversation. */
export function takeFollowing(message: string): (TakenAttachments & { value: ComposerValue }) | undefined {
  const departure = departures.get(message);
  const taken = departure?.attachments.take();
  const value = departure?.draft.giveAway();
  if (!departure || !taken || !value) return undefined;
  departures.delete(message);
  departure.attachments.detach(taken);
  // The addresses of its pictures ended with the old dock.
  const images = taken.images.map((image) => ({ ...image, url: `data:${image.mime};base64,${image.data}` }));
  return { value, images, documents: taken.documents };
}
