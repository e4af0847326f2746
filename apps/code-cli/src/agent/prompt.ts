import { homedir, platform } from 'node:os';
import type {
  AssistantMessage,
  Message,
  ToolContent,
  ToolPart,
  UserMessage,
} from '@varnok/desktop/shared/session-records';
import type { Session } from '../sessions/session';
import type { ChatContent, ChatMessage, ChatTool } from '../shared/model-client';
import { projectText } from '../tools/file-access';
import { firstAnswer, type Tool, type ToolScope } from '../tools/tool';
import { providerInstructions } from '../tools/tool-table';
import { ATTACHED_FILES, inlineText, otherFiles, pictures } from './attachments';

const MAX_PROJECT_INSTRUCTIONS = 100_000;
/** A text part with this id explains a failure to the user; the model never said it. */
export const NOTICE_PART = 'notice';

export async function systemPrompt(scope: ToolScope): Promise<string> {
  const { host, session } = scope;
  const { directory, mode, parent } = session.records;
  const project = await projectText(directory, 'AGENTS.md', MAX_PROJECT_INSTRUCTIONS);
  const parts = [
    'You are Varnok, an agent that works on the user’s computer with the tools below.',
    `You work in the folder ${directory} on ${platform()}; the user’s home is ${homedir()}. ` +
      `Today is ${new Date().toDateString()}.`,
    'Look before you act: read what a change touches, and follow the style you find. Make the change that was asked ' +
      'for and no other. Check your work with the project’s own tests or build when there are any. If a tool fails, ' +
      'read why and correct the call. Never guess at secrets or send them anywhere.',
    'Write to the user in plain words, in their language, in Markdown. Say what you did and what is left, briefly. ' +
      'Name files by their path in the folder.',
    parent
      ? 'You are a subagent: nobody reads along. Your last message is your report to the agent that sent you.'
      : '',
    mode === 'plan'
      ? 'The user wants a plan first. Change nothing: look around, ask what only the user can know, and end with a ' +
        'plan of concrete steps that they can approve.'
      : '',
    host.settings.current.instructions && `The user’s own instructions:\n${host.settings.current.instructions}`,
    project && `The project’s instructions (AGENTS.md):\n${project}`,
    ...(await providerInstructions(scope)),
  ];
  return parts.filter(Boolean).join('\n\n');
}

export const toolSchemas = (tools: Iterable<Tool>): ChatTool[] =>
  [...tools].map(({ name, description, parameters }) => ({
    type: 'function',
    function: { name, description, parameters },
  }));

/** The conversation as the model reads it. */
export async function conversation(scope: ToolScope, vision: boolean): Promise<ChatMessage[]> {
  const { session } = scope;
  const { earlier, messages } = undigested(session);
  const chat: ChatMessage[] = earlier ? [{ role: 'user', content: earlier }] : [];
  for (const message of messages) {
    if (message.type === 'user') chat.push(await userMessage(scope, message, vision));
    else if (message.type === 'synthetic') chat.push({ role: 'user', content: message.text });
    else if (message.type === 'assistant') chat.push(...assistantMessages(message, vision));
    else if (message.outcome === 'interrupted') chat.push({ role: 'user', content: '(The user stopped you here.)' });
  }
  return joinNeighbours(chat);
}

/** Many models insist that user and assistant take turns. */
function joinNeighbours(chat: ChatMessage[]): ChatMessage[] {
  const joined: ChatMessage[] = [];
  for (const message of chat) {
    const last = joined.at(-1);
    if (last?.role !== 'user' || message.role !== 'user') joined.push(message);
    else if (typeof last.content === 'string' && typeof message.content === 'string') {
      joined[joined.length - 1] = { role: 'user', content: `${last.content}\n\n${message.content}` };
    } else
      joined[joined.length - 1] = {
        role: 'user',
        content: [...contentParts(last.content), ...contentParts(message.content)],
      };
  }
  return joined;
}

const contentParts = (content: ChatContent) =>
  typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;

function undigested(session: Session): { earlier?: string; messages: Message[] } {
  const messages = session.visible();
  const { digest } = session.records;
  const place = digest ? messages.findIndex(({ id }) => id === digest.after) : -1;
  if (!digest || place < 0) return { messages };
  return { earlier: `What happened so far, in short:\n\n${digest.text}`, messages: messages.slice(place + 1) };
}

async function userMessage(scope: ToolScope, message: UserMessage, vision: boolean): Promise<ChatMessage> {
  const texts = [message.text];
  for (const file of otherFiles(message)) {
    const text = inlineText(file);
    if (text === undefined) texts.push(`The user refers to the file ${file.uri ?? file.name}`);
    else
      texts.push(
        file.name === ATTACHED_FILES ? text : `<attachment name=${JSON.stringify(file.name)}>\n${text}\n</attachment>`,
      );
  }
  for (const skill of message.skills ?? []) {
    const text = await firstAnswer(scope.host, (provider) => provider.skillText?.(scope, skill)).catch(() => undefined);
    if (text) texts.push(`<skill name=${JSON.stringify(skill.name ?? skill.id)}>\n${text}\n</skill>`);
  }
  const images = pictures(message);
  if (!vision && images.length > 0) texts.push(`(${count(images)} that this model can’t see)`);
  const text = texts.filter(Boolean).join('\n\n');
  if (!vision || images.length === 0) return { role: 'user', content: text };
  return {
    role: 'user',
    content: [
      { type: 'text', text },
      ...images.map(({ mime, data }) => ({
        type: 'image_url' as const,
        image_url: { url: `data:${mime};base64,${data}` },
      })),
    ],
  };
}

function assistantMessages(message: AssistantMessage, vision: boolean): ChatMessage[] {
  const text = message.content
    .flatMap((part) => (part.type === 'text' && part.id !== NOTICE_PART ? [part.text] : []))
    .join('\n\n');
  const calls = message.content.filter((part): part is ToolPart => part.type === 'tool');
  if (!text && calls.length === 0) return [];
  const seen: ChatContent = [];
  const results = calls.map(({ id, state }): ChatMessage => {
    const { said, images } = splitContent(state.content);
    if (vision) seen.push(...images.map((url) => ({ type: 'image_url' as const, image_url: { url } })));
    const pictured = images.length > 0 ? `(${count(images)}${vision ? ', shown below' : ' that you can’t see'})` : '';
    const content = [state.error?.message, said, pictured].filter(Boolean).join('\n') || '(No answer yet)';
    return { role: 'tool', tool_call_id: id, content };
  });
  return [
    {
      role: 'assistant',
      content: text || null,
      ...(calls.length > 0
        ? {
            tool_calls: calls.map(({ id, name, state }) => ({
              id,
              type: 'function' as const,
              function: { name, arguments: JSON.stringify(state.input) },
            })),
          }
        : {}),
    },
    ...results,
    // A tool's answer can hold text only.
    ...(seen.length > 0 ? [{ role: 'user' as const, content: seen }] : []),
  ];
}

const count = (images: readonly unknown[]) => (images.length === 1 ? 'One picture' : `${images.length} pictures`);

function splitContent(content: string | ToolContent[] | undefined): { said: string; images: string[] } {
  if (typeof content === 'string') return { said: content, images: [] };
  const said = (content ?? []).flatMap((item) => (item.type === 'text' ? [item.text] : []));
  const images = (content ?? []).flatMap((item) =>
    item.type === 'file' && item.uri.startsWith('data:image/') ? [item.uri] : [],
  );
  return { said: said.join('\n'), images };
}
