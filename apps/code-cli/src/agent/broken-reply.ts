import type { ChatMessage } from '@varnok/common/model-client';
import { NOTICE_PART } from '@varnok/desktop/shared/message-texts';
import type { AssistantMessage, MessagePart } from '@varnok/desktop/shared/session-records';
import type { Session } from '../sessions/session';

/*
 * A text whose connection broke stays until there is more. The next attempt answers anew and takes its
 * place; when the user resumes the task, the model goes on with the text itself.
 */

/** Models begin without a space; from the repeated words one can tell whether there has to be one. */
export const GO_ON: ChatMessage = {
  role: 'user',
  content: 'Your message broke off here. Repeat exactly its last five words, and go on from there.',
};

/** What a message says itself, without the notice of its failure. */
export const ownParts = ({ content }: AssistantMessage): MessagePart[] =>
  content.filter((part) => part.id !== NOTICE_PART && (part.type !== 'text' || part.text.trim() !== ''));

/** Whether the message is a text that ends before its end. */
export function isBrokenText(message: AssistantMessage): boolean {
  const parts = ownParts(message);
  return !message.finish && parts.length > 0 && parts.every((part) => part.type === 'text');
}

/** The newest message, when its text broke off and the model can still read it. */
export function brokenReply(session: Session): AssistantMessage | undefined {
  const last = session.visible().at(-1);
  const isOpen = last?.type === 'assistant' && isBrokenText(last) && session.records.digest?.after !== last.id;
  return isOpen ? last : undefined;
}

/** So many characters of its beginning tell that a text is written anew. */
const BEGINNING = 40;
/** Fewer characters may well come twice. */
const FEWEST_REPEATED = 4;
const MOST_REPEATED = 400;

/**
 * Takes the words of the next attempt and answers what the message says now: never less than `half` before
 * the attempt `isWhole`.
 */
export function createNextText(half: string, goesOn: boolean): (words: string, isWhole?: boolean) => string {
  let text = goesOn ? undefined : '';
  let said = '';
  return (words, isWhole = false) => {
    if (text !== undefined) text += words;
    else {
      said += words;
      text = joinTexts(half, said, isWhole);
    }
    return text === undefined || (!isWhole && text.length < half.length) ? half : text;
  };
}

/** A model that is to go on may also begin anew, or repeat nothing. Undefined until that is clear. */
function joinTexts(half: string, said: string, isWhole: boolean): string | undefined {
  const more = said.trimStart();
  const begun = half.trimStart();
  if (!isWhole && (begun.startsWith(more) || half.slice(-MOST_REPEATED).includes(more))) return undefined;
  if (more.startsWith(begun.slice(0, BEGINNING))) return more;
  const words = half.trimEnd();
  let repeated = Math.min(more.length, MOST_REPEATED);
  while (repeated >= FEWEST_REPEATED && !words.endsWith(more.slice(0, repeated))) repeated--;
  if (repeated < FEWEST_REPEATED) return half + said;
  const rest = more.slice(repeated);
  const next = rest.trimStart();
  const [gap, newGap] = [half.slice(words.length), rest.slice(0, rest.length - next.length)];
  return words + (newGap.length > gap.length ? newGap : gap) + next;
}
