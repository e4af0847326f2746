import { createDraft, type Draft } from './draft';

/** For as long as the page lives: a message may be on its way while Code isn't shown. */
const drafts = new Map<string, Draft>();

/** The draft of a conversation, or of a folder for the next one that begins there. */
export function draftOf(key: string): Draft {
  const known = drafts.get(key);
  if (known) return known;
  const made = createDraft(key);
  drafts.set(key, made);
  return made;
}

/**
 * A new conversation has its session: what was written since its first message follows it
 * there. Whoever has begun another one in its place writes for that one.
 */
export function followSession(key: string, session: string, hasMovedOn: boolean) {
  const draft = draftOf(key);
  if (!(hasMovedOn && draft.editor())) draft.moveTo(draftOf(session));
}

/** Messages that are in a conversation leave the drafts that show them since a reload. `left` is told of each. */
export function settleDrafts(isThere: (message: string) => boolean, left: (key: string, message: string) => void) {
  for (const [key, draft] of drafts) {
    const message = draft.settle(isThere);
    if (message !== undefined) left(key, message);
  }
}
