import type { Mention, SessionView, SkillRef } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';

/** A part of an agent's message, of whatever kind; tool parts have a name and a state. */
export interface CodePart {
  type: string;
  id?: string;
  text?: string;
  name?: string;
  state?: PartState;
}
export interface PartState {
  status?: string;
  input?: unknown;
  metadata?: unknown;
  content?: unknown;
  error?: unknown;
}

interface QueuedMessage {
  id: string;
  text: string;
  skills: SkillRef[];
  files: { uri: string; name: string; mention: Mention }[];
}

export function readMentionRange(value: unknown): Mention | undefined {
  if (!isPlainObject(value)) return undefined;
  const { start, end, text } = value;
  if (!isOffset(start) || !isOffset(end) || end <= start || typeof text !== 'string') return undefined;
  return { start, end, text };
}

function isOffset(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0;
}

export function readSkillRefs(value: unknown): SkillRef[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const skills = value.filter(isPlainObject).flatMap(({ id, name, path, mention }): SkillRef[] => {
    if (typeof id !== 'string' || id === '') return [];
    return [{ id, name: optionalString(name), path: optionalString(path), mention: readMentionRange(mention) }];
  });
  return skills.length > 0 ? skills : undefined;
}

export function readMessagePart(value: unknown): CodePart | undefined {
  if (!isPlainObject(value) || typeof value.type !== 'string') return undefined;
  const { id, type, text, name, state } = value;
  return {
    type,
    id: optionalString(id),
    text: optionalString(text),
    name: optionalString(name),
    state: isPlainObject(state) ? readPartState(state) : undefined,
  };
}

function readPartState({ status, input, metadata, content, error }: Record<string, unknown>): PartState {
  return { status: optionalString(status), input, metadata, content, error };
}

/** Messages queued for a session, in their order. */
export function readInbox(list: unknown): QueuedMessage[] {
  if (!Array.isArray(list)) return [];
  return list.filter(isPlainObject).flatMap(({ type, id, payload }) => {
    if (type !== 'user' || typeof id !== 'string' || !isPlainObject(payload)) return [];
    const { text, skills, files } = payload;
    if (typeof text !== 'string') return [];
    return [{ id, text, skills: readSkillRefs(skills) ?? [], files: readQueuedFiles(files) }];
  });
}

function readQueuedFiles(files: unknown): QueuedMessage['files'] {
  if (!Array.isArray(files)) return [];
  return files.filter(isPlainObject).flatMap(({ uri, name, mention: range }) => {
    const mention = readMentionRange(range);
    return mention && typeof uri === 'string' && typeof name === 'string' ? [{ uri, name, mention }] : [];
  });
}

export function viewInbox(view: SessionView | undefined): QueuedMessage[] {
  return readInbox(view?.inbox);
}

/** Messages, newest first, without those that a rewind hides. */
export function keptMessages<T>(messages: readonly T[], revert: string | undefined): readonly T[] {
  if (revert === undefined) return messages;
  const at = messages.findIndex((message) => isPlainObject(message) && message.id === revert);
  return at < 0 ? messages : messages.slice(at + 1);
}

/** The messages that a view shows, newest first. */
export function shownMessages(view: SessionView): readonly unknown[] {
  return keptMessages<unknown>(view.messages, view.session?.revert?.messageID);
}

/** The model that answered last, of those the account offers. */
export function latestVarnokModel(messages: readonly unknown[]): { id: string; effort?: string } | undefined {
  for (const message of messages) {
    if (!isPlainObject(message) || message.type !== 'assistant') continue;
    const model = varnokModel(message.model);
    if (model) return model.effort === 'default' ? { id: model.id } : model;
  }
  return undefined;
}

export function varnokModel(model: unknown): { id: string; effort?: string } | undefined {
  if (!isPlainObject(model) || model.providerID !== 'varnok') return undefined;
  const { id, variant } = model;
  if (typeof id !== 'string' || id === '') return undefined;
  return typeof variant === 'string' && variant !== '' ? { id, effort: variant } : { id };
}

/** What the user asked for, out of the text that the agent gets for a goal. */
export function goalObjective(text: string): string | undefined {
  const [, objective] = /<untrusted_objective>\n([\s\S]*?)\n<\/untrusted_objective>/.exec(text) ?? [];
  return objective?.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&');
}

/** Names of all skills of a session, the newest first. */
export function skillsUsed(view: SessionView | undefined): string[] {
  const names = new Set<string>();
  const messages: readonly unknown[] = view?.messages ?? [];
  for (const message of messages) {
    if (!isPlainObject(message)) continue;
    for (const { name, id } of readSkillRefs(message.skills) ?? []) names.add(name ?? id);
  }
  return [...names];
}
