import type { ChatMessage } from '@varnok/common/model-client';
import { cutMiddle } from '@varnok/desktop/shared/values';

/** How much of a tool's answer is told: the more there is to tell, the less. */
const LENGTHS = [20_000, 6000, 2000, 600, 200];
/** Words of people and of the agent say more than what tools answer. */
const WORDS = 5;

/** A conversation as one text of at most `room` characters, for a model that reads it and doesn't take part. */
export function transcript(messages: readonly ChatMessage[], room: number): string {
  let text = '';
  for (const length of LENGTHS) {
    text = messages.flatMap((message) => tell(message, length)).join('\n\n');
    if (text.length <= room) break;
  }
  return cutMiddle(text, room);
}

function tell(message: ChatMessage, length: number): string[] {
  if (message.role === 'tool') return [`### Answer\n${cutMiddle(message.content, length)}`];
  const { content } = message;
  const text = Array.isArray(content)
    ? content.map((part) => (part.type === 'text' ? part.text : '(a picture)')).join('\n')
    : (content ?? '');
  const calls = message.role === 'assistant' ? (message.tool_calls ?? []) : [];
  return [
    ...(text ? [`### ${message.role === 'assistant' ? 'Agent' : 'User'}\n${cutMiddle(text, WORDS * length)}`] : []),
    ...calls.map((call) => `### Call of ${call.function.name}\n${cutMiddle(call.function.arguments, length)}`),
  ];
}
