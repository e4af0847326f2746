import type { ChatContent, ChatMessage, ChatRequest } from './model-client';

/** Members of a request that some servers refuse; a reply is worth more than any of them. */
export const OPTIONAL_MEMBERS = [
  'stream_options',
  'reasoning_effort',
  'reasoning_content',
  'reasoning_details',
  'reasoning',
  'extra_content',
];

/** A request as its server takes it, `without` what it has refused. */
export function requestBody(request: ChatRequest, without: ReadonlySet<string>): object {
  const known = (members: object = {}) =>
    Object.fromEntries(Object.entries(members).filter(([name, value]) => value !== undefined && !without.has(name)));
  const messages = joinNeighbours(request.vision ? request.messages : request.messages.map(withoutPictures));
  return known({
    model: request.model,
    messages: messages.map((message) => {
      if (message.role !== 'assistant') return message;
      const { thoughts, tool_calls: calls, ...own } = message;
      const sent = calls?.map(({ thoughts: ofCall, ...call }) => ({ ...call, ...known(ofCall) }));
      return { ...own, ...(sent ? { tool_calls: sent } : {}), ...known(thoughts) };
    }),
    tools: request.tools?.length ? request.tools : undefined,
    stream: true,
    stream_options: { include_usage: true },
    reasoning_effort: request.effort,
  });
}

/** Many models insist that user and assistant take turns. */
function joinNeighbours(messages: readonly ChatMessage[]): ChatMessage[] {
  const joined: ChatMessage[] = [];
  for (const message of messages) {
    const last = joined.at(-1);
    if (last?.role !== 'user' || message.role !== 'user') joined.push(message);
    else joined[joined.length - 1] = { role: 'user', content: joinContents(last.content, message.content) };
  }
  return joined;
}

function joinContents(first: ChatContent, second: ChatContent): ChatContent {
  if (typeof first === 'string' && typeof second === 'string') return `${first}\n\n${second}`;
  return [first, second].flatMap((content) =>
    typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content,
  );
}

function withoutPictures(message: ChatMessage): ChatMessage {
  if (message.role !== 'user' || typeof message.content === 'string') return message;
  const texts = message.content.map((part) => (part.type === 'text' ? part.text : '(A picture that you can’t see)'));
  return { role: 'user', content: texts.join('\n\n') };
}
