import { buildThread, responseVersions } from '@varnok/desktop/shared/chat-thread';
import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import type { Versions } from './response-actions';

/** A message of the user with the shown answer to it. */
export interface Turn {
  asked: ChatMessage;
  answer: ChatMessage | undefined;
  versions: Versions;
  /** The answer's model shows something for the first time. */
  introduces: boolean;
}

const showsSomething = ({ text, generated, video, files }: ChatMessage) =>
  text.trim() !== '' || generated !== undefined || video?.result !== undefined || (files?.length ?? 0) > 0;

/** The conversation as it is read. Turns in which nothing changed stay the same objects. */
export function nextTurns(last: readonly Turn[], messages: readonly ChatMessage[]): readonly Turn[] {
  const introduced = new Set<string | undefined>([undefined, '']);
  const thread = buildThread(messages);
  const answers = responseVersions(messages);
  const turns: Turn[] = [];
  for (let at = 0; at < thread.length; at += 2) {
    const [asked, answer] = thread.slice(at, at + 2);
    if (!asked) break;
    const introduces = answer !== undefined && showsSomething(answer) && !introduced.has(answer.model);
    if (introduces) introduced.add(answer.model);
    const ids = answers.get(asked.id) ?? [];
    const before = last[turns.length];
    const isSame =
      before?.asked === asked &&
      before.answer === answer &&
      before.introduces === introduces &&
      before.versions.ids.length === ids.length;
    const versions = { at: ids.indexOf(answer?.id ?? ''), ids };
    turns.push(isSame ? before : { asked, answer, introduces, versions });
  }
  return turns;
}
