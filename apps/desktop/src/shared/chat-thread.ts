import type { ChatMessage } from './service-records';

/** The shown conversation: user messages and answers in turn, of several answers the chosen one. */
export function buildThread(messages: readonly ChatMessage[]): ChatMessage[] {
  const children = new Map<string | null, ChatMessage[]>();
  for (const message of messages) {
    const siblings = children.get(message.parent_id);
    if (siblings) siblings.push(message);
    else children.set(message.parent_id, [message]);
  }
  const thread: ChatMessage[] = [];
  let asked = children.get(null)?.find(({ role }) => role === 'user');
  while (asked) {
    thread.push(asked);
    const answers = children.get(asked.id) ?? [];
    const chosen = asked.selected_response_id;
    const answer = answers.find(({ id }) => id === chosen) ?? answers.at(-1);
    if (!answer) break;
    thread.push(answer);
    asked = children.get(answer.id)?.at(-1);
  }
  return thread;
}

/** Ids of all answers to each message, by its id, oldest first. */
export function responseVersions(messages: readonly ChatMessage[]): ReadonlyMap<string | null, readonly string[]> {
  const versions = new Map<string | null, string[]>();
  for (const { id, role, parent_id } of messages) {
    if (role !== 'assistant') continue;
    const others = versions.get(parent_id);
    if (others) others.push(id);
    else versions.set(parent_id, [id]);
  }
  return versions;
}

/** An answer's text as it goes elsewhere, where the numbers of its sources mean nothing or other ones. */
export const withSourceAddresses = ({ text, sources }: Pick<ChatMessage, 'text' | 'sources'>): string =>
  text.replace(/\]\(#source-([1-9]\d*)\)/g, (link, number) => {
    const source = sources[Number(number) - 1];
    return source ? `](${source.url})` : link;
  });
