import { fileURLToPath } from 'node:url';
import type { ChatContent, ChatMessage, Thoughts } from '@varnok/common/model-client';
import { ATTACHED_FILES_NAME, NOTICE_PART } from '@varnok/desktop/shared/message-texts';
import type { AssistantMessage, ToolPart, UserMessage } from '@varnok/desktop/shared/session-records';
import { cutMiddle } from '@varnok/desktop/shared/values';
import { shownPath } from '../files/paths';
import { inlineText, otherFiles, pictures } from '../sessions/attachments';
import type { Session } from '../sessions/session';
import { firstAnswer, type ToolScope } from '../tools/tool';
import { hiddenPictures, seenPicture, splitContent, UNSEEN } from './shown-pictures';

/** The longest answer of a tool that the model gets whole; the page shows all of it. */
const MAX_RESULT = 80_000;
const HOW_TO_GET_IT = '. Get them by `read` with the lines you need, or by a narrower search';
/** The longest request that is repeated after the conversation was shortened. */
const MAX_REPEATED = 20_000;

const thoughts = new WeakMap<AssistantMessage | ToolPart, Thoughts>();
/** Remembers what the model thought; the server wants it back until the turn ends. */
export const keepThoughts = (of: AssistantMessage | ToolPart, given: Thoughts) => void thoughts.set(of, given);

/** The conversation as a model with a context of so many tokens reads it. */
export async function conversation(scope: ToolScope, context?: number): Promise<ChatMessage[]> {
  const { session } = scope;
  const messages = session.visible();
  const { digest } = session.records;
  const place = digest ? messages.findIndex(({ id }) => id === digest.after) : -1;
  const request = messages.findLastIndex(({ type }) => type === 'user');
  const chat: ChatMessage[] = digest && place >= 0 ? [{ role: 'user', content: notes(digest.text) }] : [];
  const asked = messages[request];
  // In the middle of a request its own words count, not what the notes make of them.
  if (request <= place && asked?.type === 'user' && messages[place]?.type !== 'idle')
    chat.push(shortened(await userMessage(scope, asked)), HALFWAY);
  const hidden = hiddenPictures(messages.slice(place + 1));
  // As many characters as it has tokens: no single answer takes more than about a quarter of its room.
  const longest = Math.min(MAX_RESULT, context || MAX_RESULT);
  for (const [at, message] of messages.entries()) {
    if (at <= place) continue;
    if (message.type === 'user') chat.push(await userMessage(scope, message));
    else if (message.type === 'synthetic') chat.push({ role: 'user', content: message.text });
    else if (message.type === 'assistant') chat.push(...assistantMessages(message, at > request, hidden, longest));
    else if (message.outcome === 'interrupted') chat.push({ role: 'user', content: '(The user stopped you here.)' });
  }
  return chat;
}

const notes = (text: string) =>
  `The conversation grew too long and was shortened. These notes stand for all that came before:\n\n${text}`;
const HALFWAY: ChatMessage = { role: 'user', content: '(You are working on this. The notes say how far you are.)' };

function shortened({ role, content }: Extract<ChatMessage, { role: 'user' | 'system' }>): ChatMessage {
  if (typeof content === 'string') return { role, content: cutMiddle(content, MAX_REPEATED) };
  return {
    role,
    content: content.map((part) =>
      part.type === 'text' ? { ...part, text: cutMiddle(part.text, MAX_REPEATED) } : part,
    ),
  };
}

async function userMessage(scope: ToolScope, message: UserMessage) {
  const texts = [message.text];
  const named: string[] = [];
  for (const file of otherFiles(message)) {
    const text = inlineText(file);
    if (text === undefined) named.push(pathOf(scope.session, file.uri) ?? file.name);
    else if (file.name === ATTACHED_FILES_NAME) texts.push(text);
    else texts.push(`<attachment name=${JSON.stringify(file.name)}>\n${text}\n</attachment>`);
  }
  if (named.length > 0) texts.push(`Files the user points to:\n${named.map((path) => `- ${path}`).join('\n')}`);
  for (const skill of message.skills ?? []) {
    const text = await firstAnswer(scope.host, (provider) => provider.skillText?.(scope, skill)).catch(() => undefined);
    if (text) texts.push(`<skill name=${JSON.stringify(skill.name ?? skill.id)}>\n${text}\n</skill>`);
  }
  const text = texts.filter(Boolean).join('\n\n');
  const images = pictures(message).map(({ data = '' }) => {
    const picture = seenPicture(data);
    return picture ? pictureOf(picture) : { type: 'text' as const, text: UNSEEN };
  });
  const content: ChatContent = images.length > 0 ? [{ type: 'text', text }, ...images] : text;
  return { role: 'user' as const, content };
}

const pictureOf = (url: string) => ({ type: 'image_url' as const, image_url: { url } });

function pathOf({ directory }: Session, uri: string | undefined): string | undefined {
  try {
    return uri?.startsWith('file:') ? shownPath(directory, fileURLToPath(uri)) : uri;
  } catch {
    return uri;
  }
}

/** What a message says itself, without the notice of its failure. */
export const textOf = ({ content }: AssistantMessage) =>
  content.flatMap((part) => (part.type === 'text' && part.id !== NOTICE_PART ? [part.text] : [])).join('\n\n');

const WITHOUT_ANSWER: Record<string, string> = { completed: '(Done, without output.)', queued: '(Not begun)' };

function assistantMessages(
  message: AssistantMessage,
  isCurrent: boolean,
  hidden: ReadonlySet<ToolPart>,
  longest: number,
): ChatMessage[] {
  const text = textOf(message);
  const calls = message.content.filter((part): part is ToolPart => part.type === 'tool');
  if (!text && calls.length === 0) return [];
  const thoughtsOf = (of: AssistantMessage | ToolPart) => {
    const known = isCurrent && thoughts.get(of);
    return known ? { thoughts: known } : {};
  };
  const seen: string[] = [];
  const results = calls.map((part): ChatMessage => {
    const { id, state } = part;
    const { said, images } = splitContent(state.content);
    if (!hidden.has(part)) seen.push(...images);
    const pictured = images.length > 0 ? noteOn(images.length, hidden.has(part)) : '';
    const nothing = WITHOUT_ANSWER[state.status] ?? '(No answer yet)';
    const content = [state.error?.message, said, pictured].filter(Boolean).join('\n') || nothing;
    return { role: 'tool', tool_call_id: id, content: cutMiddle(content, longest, HOW_TO_GET_IT) };
  });
  const toolCalls = calls.map((part) => ({
    id: part.id,
    type: 'function' as const,
    function: { name: asToolName(part.name), arguments: JSON.stringify(part.state.input) },
    ...thoughtsOf(part),
  }));
  return [
    {
      role: 'assistant',
      content: text || null,
      ...(toolCalls.length > 0 ? { tool_calls: toolCalls } : {}),
      ...thoughtsOf(message),
    },
    ...results,
    // A tool's answer can hold text only.
    ...(seen.length > 0 ? [{ role: 'user' as const, content: seen.map(pictureOf) }] : []),
  ];
}

function noteOn(count: number, isHidden: boolean): string {
  const pictures = count === 1 ? 'The picture' : 'The pictures';
  if (isHidden) return `(${pictures} made room for newer ones. Ask again if you need to look.)`;
  return `(${pictures} ${count === 1 ? 'follows' : 'follow'}.)`;
}

/** Models make up names that their own servers refuse, and with them every later request of the session. */
const asToolName = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 64) || 'unknown';
