/**
 * A question may take the composer's place while the user types. What they go on
 * typing was meant for the message and must not answer it.
 */
const PAUSE = 400;

let lastTyped = Number.NEGATIVE_INFINITY;

export function noteTyping({ timeStamp }: Pick<KeyboardEvent, 'timeStamp'>) {
  lastTyped = timeStamp;
}

/** True for a held key and for one that belongs to the typing before it. */
export function isStrayKey(event: Pick<KeyboardEvent, 'timeStamp' | 'repeat'>): boolean {
  if (!event.repeat && event.timeStamp - lastTyped >= PAUSE) return false;
  noteTyping(event);
  return true;
}
