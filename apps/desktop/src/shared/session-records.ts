/*
 * The live state of a Code session as the Code host tells it. Times are
 * milliseconds since the epoch, text offsets count UTF-16 units.
 */

import type { RestoreDraft } from './code-records';

export const permissionModes = ['ask', 'yolo', 'custom'] as const;
export type PermissionMode = (typeof permissionModes)[number];
export const permissionActions = ['edit', 'shell', 'external_directory'] as const;
export type PermissionAction = (typeof permissionActions)[number];
export const permissionRules = ['ask', 'allow', 'deny'] as const;
export type PermissionRule = (typeof permissionRules)[number];
export interface PermissionProfile {
  mode: PermissionMode;
  custom: Record<PermissionAction, PermissionRule>;
}
export type SessionMode = 'build' | 'plan';

export interface CodeViewEvent {
  directory: string;
  view: SessionView;
  /** The session runs a task. */
  working: boolean;
  busy: boolean;
  mode: SessionMode;
  permissions: PermissionProfile;
}

/** A message's id, a colon, the part's id. */
export type PartKey = string;

export interface SessionView {
  status: 'ready' | 'connecting' | 'error' | 'closed';
  error?: string;
  /** Null for the unsent draft of a folder. */
  session: SessionRecord | null;
  /** All messages, newest first. */
  messages: Message[];
  /** Streaming text; counts when it begins with the stored text and is longer. */
  liveText: Record<PartKey, string>;
  liveReasoning: Record<PartKey, string>;
  /** Laid over the metadata of a running tool. */
  toolProgress: Record<PartKey, Record<string, unknown>>;
  permissions: SessionPermission[];
  forms: AgentForm[];
  inbox: InboxEntry[];
  /** Messages that were cancelled, or waited when the user stopped the work, until the page has them in the draft. */
  returned?: { id: string; draft: RestoreDraft }[];
  retrying: boolean;
  compacting: boolean;
  compactionFailed: boolean;
  /** Failed outside a model reply. */
  executionFailed: boolean;
  /** Delivery of the last message is not confirmed. */
  admissionUncertain: boolean;
  /** Absent when in step; "pending", or any other text when it cannot be read back. */
  permissionSync?: string;
}

export interface SessionRecord {
  id: string;
  title: string;
  /** This message and all newer ones are hidden. */
  revert?: { messageID: string };
  time?: SessionTimes;
  outcome?: string;
  waiting?: string;
}
/** Busy now when `busy` is later than `idle`. */
export interface SessionTimes {
  created?: number;
  updated?: number;
  busy?: number;
  idle?: number;
}

export type Message = UserMessage | AssistantMessage | SyntheticMessage | IdleMessage;
export interface UserMessage {
  type: 'user';
  id: string;
  text: string;
  files?: MessageFile[];
  skills?: SkillRef[];
  /** `title` names a session that begins with the message. */
  metadata?: { source?: string; title?: string };
  time: { created: number };
}
/** One step of the model. */
export interface AssistantMessage {
  type: 'assistant';
  id: string;
  model?: { providerID: string; id: string; variant?: string };
  content: MessagePart[];
  /** Absent or "stop": the reply is complete. */
  finish?: string;
  error?: Failure;
  snapshot?: { files: string[] };
  tokens?: TokenCounts;
  time: { created?: number; completed?: number };
}
/** A text that neither user nor model wrote. */
export interface SyntheticMessage {
  type: 'synthetic';
  id: string;
  text: string;
  description?: string;
  /** `title` names a session that begins with the message. */
  metadata?: { source?: string; title?: string };
  time: { created: number };
}
/** The end of a turn. */
export interface IdleMessage {
  type: 'idle';
  id: string;
  outcome: 'succeeded' | 'failed' | 'interrupted';
  error?: Failure;
  time: { created: number };
}
export interface TokenCounts {
  input: number;
  output: number;
  reasoning: number;
  cache: { read: number; write: number };
}

export type MessagePart = TextPart | ToolPart;
export interface TextPart {
  type: 'text';
  id: string;
  text: string;
}
export interface ToolPart {
  type: 'tool';
  id: string;
  name: string;
  state: ToolState;
}
export interface ToolState {
  /** "streaming" (input arriving), "queued" (not begun), "completed", "error" or "failed"; any other: running. */
  status: string;
  input: Record<string, unknown>;
  metadata?: Record<string, unknown>;
  content?: string | ToolContent[];
  error?: { message: string };
}
export type ToolContent = { type: 'text'; text: string } | { type: 'file'; uri: string; name?: string };

/** A place in the text of a message. */
export interface Mention {
  start: number;
  end: number;
  text: string;
}
export interface SkillRef {
  id: string;
  name?: string;
  path?: string;
  mention?: Mention;
}
export interface MessageFile {
  name: string;
  mention?: Mention;
  /** Pictures carry type and Base64 data, other files an address. */
  mime?: string;
  data?: string;
  uri?: string;
  source?: { type: string; uri?: string };
}

export interface Failure {
  message?: string;
  type?: string;
  status?: number;
  code?: string;
  reason?: string;
  name?: string;
  resetsAt?: string;
  response?: { status?: number; body?: string; error?: Record<string, unknown> };
}

export interface SessionPermission {
  id: string;
  action: string;
  resources: string[];
  message?: string;
  /** The tool part that asks. */
  source?: { type: string; messageID: string; id: string };
  varnokApp?: {
    id: string;
    name: string;
    noAuth?: boolean;
    accountLabel?: string;
    resource?: { label: string; url: string };
  };
}

export interface AgentForm {
  id: string;
  /** Who asks, in the sessions that started it. */
  subagent?: string;
  title?: string;
  fields: FormField[];
  metadata?: Record<string, unknown>;
}
export interface FormField {
  key: string;
  title?: string;
  description?: string;
  /** boolean, number, integer, multiselect; else one choice (with options) or free text. */
  type: string;
  options?: { label: string; value: unknown; description?: string }[];
  default?: unknown;
  custom?: boolean;
  required?: boolean;
  hidden?: boolean;
  minimum?: number;
  maximum?: number;
  minItems?: number;
  maxItems?: number;
  /** All must hold; `op` "eq" compares for equality, any other for difference. */
  when?: { key: string; value: unknown; op: string }[];
}

/** A message that waits until the session can take it. */
export interface InboxEntry {
  id: string;
  type: string;
  payload: { text: string; skills?: SkillRef[]; files?: AttachedFile[] };
}
export interface AttachedFile {
  uri: string;
  name: string;
  mention?: Mention;
}

export interface SubagentSummary {
  id: string;
  title: string;
  time: SessionTimes;
  outcome?: string;
  /** "approval", any other text for a question; absent when it waits for nothing. */
  waiting?: string;
  permissions?: SessionPermission[];
  forms?: AgentForm[];
}

/**
 * A view event that carries only new and changed messages. Laid over the last
 * view; unchanged messages stay the same objects, so that nothing that shows
 * them has to look again.
 */
export function applyViewPart(last: CodeViewEvent | undefined, part: CodeViewEvent): CodeViewEvent {
  const known = last?.view.messages ?? [];
  if (known.length === 0) return part;
  if (part.view.messages.length === 0) return { ...part, view: { ...part.view, messages: known } };
  const changed = new Map(part.view.messages.map((message) => [message.id, message]));
  const kept = known.map((message) => {
    const next = changed.get(message.id);
    changed.delete(message.id);
    return next ?? message;
  });
  // Both lists are newest first, and what is new is newer than all that is known.
  return { ...part, view: { ...part.view, messages: [...changed.values(), ...kept] } };
}
