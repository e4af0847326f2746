import type { ChatMessage } from '@varnok/common/model-client';
import type { AssistantMessage } from '@varnok/desktop/shared/session-records';
import type { Session } from '../sessions/session';
import { textOf } from './conversation';
import type { ModelPiece } from './models';

/*
 * A text whose connection broke stays until there is more. The next attempt answers anew and takes its
 * place; when the user resumes the task, the model goes on with the text itself.
 */

/** Models begin without a space; from the repeated words one can tell whether there has to be one. */
export const GO_ON: ChatMessage = {
  role: 'user',
  content: 'Your message broke off here. Repeat exactly its last five words, and go on from there.',
};

/** Whether the message is a text that ends before its end. */
export function isBrokenText(message: AssistantMessage): boolean {
  return !message.finish && message.content.every((part) => part.type === 'text') && textOf(message).trim() !== '';
}

/** The newest message, when its text broke off and the model can still read it. */
export function brokenReply(session: Session): AssistantMessage | undefined {
  const last = session.visible().at(-1);
  const isOpen = last?.type === 'assistant' && isBrokenText(last) && session.records.digest?.after !== last.id;
  return isOpen ? last : undefined;
}

/** A text that `isAnew` takes the place of the one that broke off. */
export type ReplyPiece = Exclude<ModelPiece, { type: 'text' }> | { type: 'text'; text: string; isAnew?: boolean };

/** What the next attempt says: its words are held back until they are more than `half`, or whole. */
export async function* inPlaceOf(
  half: string,
  pieces: AsyncIterable<ModelPiece>,
  goesOn: boolean,
): AsyncGenerator<ReplyPiece> {
  let said = '';
  let isHeld = true;
  for await (const piece of pieces) {
    // Whoever begins to call a tool has said what comes before it.
    const isWhole = piece.type === 'end' || piece.type === 'call';
    if (isHeld && (isWhole || piece.type === 'text')) {
      if (piece.type === 'text') said += piece.text;
      const text = goesOn ? joinTexts(half, said) : said;
      isHeld = !isWhole && (text.length < half.length || isWithin(half, said.trimStart()));
      yield isHeld ? { type: 'text', text: '' } : { type: 'text', text, isAnew: true };
      if (isWhole) yield piece;
    } else yield piece;
  }
}

/** So many characters of its beginning tell that a text is written anew. */
const BEGINNING = 40;
/** Fewer characters may well come twice. */
const FEWEST_REPEATED = 4;
const MOST_REPEATED = 400;

/** While a model only repeats, nobody can tell yet where it goes on. */
const isWithin = (half: string, more: string) =>
  half.trimStart().startsWith(more) || half.slice(-MOST_REPEATED).includes(more);

/** A model that is to go on may also begin anew, or repeat nothing. */
function joinTexts(half: string, said: string): string {
  const more = said.trimStart();
  if (more.startsWith(half.trimStart().slice(0, BEGINNING))) return more;
  const words = half.trimEnd();
  let repeated = Math.min(more.length, MOST_REPEATED);
  while (repeated >= FEWEST_REPEATED && !words.endsWith(more.slice(0, repeated))) repeated--;
  if (repeated < FEWEST_REPEATED) return half + said;
  const rest = more.slice(repeated);
  const next = rest.trimStart();
  const [gap, newGap] = [half.slice(words.length), rest.slice(0, rest.length - next.length)];
  return words + (newGap.length > gap.length ? newGap : gap) + next;
}
