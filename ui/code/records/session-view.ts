import type { SessionView, SkillRef } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { classifyChatError } from '@varnok/shell/errors/classify';
import type { ChatError } from '@varnok/shell/errors/error-kinds';
import { type CodePart, readMessagePart, readSkillRefs } from './messages';

/** A message with nothing in it that isn't of its type. */
export interface CodeMessage {
  id?: string;
  type: string;
  text?: string;
  status?: string;
  summary?: string;
  outcome?: string;
  model?: { providerID?: string; id?: string; variant?: string };
  error?: { message: unknown; failure: ChatError };
  files?: unknown[];
  /** The first of `skills`. */
  skill?: SkillRef;
  skills?: SkillRef[];
  goal?: true;
  content?: CodePart[];
}

export function normalizeMessage(raw: unknown): CodeMessage | undefined {
  if (!isPlainObject(raw) || typeof raw.type !== 'string') return undefined;
  const { model, error, metadata, content } = raw;
  const skills = readSkillRefs(raw.skills);
  return {
    id: optionalString(raw.id),
    type: raw.type,
    text: optionalString(raw.text),
    status: optionalString(raw.status),
    summary: optionalString(raw.summary),
    outcome: optionalString(raw.outcome),
    model: isPlainObject(model)
      ? {
          providerID: optionalString(model.providerID),
          id: optionalString(model.id),
          variant: optionalString(model.variant),
        }
      : undefined,
    error: isPlainObject(error) ? { message: error.message, failure: classifyChatError(error) } : undefined,
    files: Array.isArray(raw.files) ? raw.files : undefined,
    skill: skills?.[0],
    skills,
    goal: isPlainObject(metadata) && metadata.source === 'goal' ? true : undefined,
    content: Array.isArray(content) ? content.flatMap((part) => readMessagePart(part) ?? []) : undefined,
  };
}

const STATUSES = ['ready', 'connecting', 'error', 'closed'] as const;

/** The state of a session as it came from the Code host; lists and maps are there, whatever it left out. */
export function readSessionView(raw: unknown): SessionView | undefined {
  if (!isPlainObject(raw)) return undefined;
  const status = STATUSES.find((name) => name === raw.status) ?? 'connecting';
  const list = (value: unknown) => (Array.isArray(value) ? value : []);
  const map = (value: unknown) => (isPlainObject(value) ? value : {});
  const session = isPlainObject(raw.session) && typeof raw.session.id === 'string' ? raw.session : null;
  return {
    ...(raw as Partial<SessionView>),
    status,
    session: session as SessionView['session'],
    messages: list(raw.messages),
    liveText: map(raw.liveText) as SessionView['liveText'],
    liveReasoning: map(raw.liveReasoning) as SessionView['liveReasoning'],
    toolProgress: map(raw.toolProgress) as SessionView['toolProgress'],
    permissions: list(raw.permissions),
    forms: list(raw.forms),
    inbox: list(raw.inbox),
    retrying: raw.retrying === true,
    compacting: raw.compacting === true,
    compactionFailed: raw.compactionFailed === true,
    executionFailed: raw.executionFailed === true,
    admissionUncertain: raw.admissionUncertain === true,
  };
}
