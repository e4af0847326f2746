import type {
  AppIssue,
  ConversationEntry,
  ModelEntry,
  ProjectState,
  QueuedSend,
  RestoreDraft,
} from '@varnok/desktop/shared/code-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { readPermissions } from '@varnok/shell/lib/permission-profile';

/* What the Code host answers, read once: each member is there, or the record isn't. */

export function readProjectState(value: unknown): ProjectState {
  const { models, mode, permissions, goal, current } = isPlainObject(value) ? value : {};
  return {
    models: Array.isArray(models) ? models.filter(isModelEntry) : [],
    mode: mode === 'plan' ? 'plan' : 'build',
    permissions: readPermissions(permissions),
    goal: goal === true,
    current: optionalString(current) ?? null,
  };
}

function isModelEntry(value: unknown): value is ModelEntry {
  return isPlainObject(value) && typeof value.id === 'string' && typeof value.name === 'string';
}

export function readConversations(value: unknown): ConversationEntry[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isPlainObject).flatMap((row): ConversationEntry[] => {
    const { id, directory, project, standalone, title, lastModel, activityAt, lastMessage, archived } = row;
    if (typeof id !== 'string' || typeof directory !== 'string') return [];
    return [
      {
        id,
        directory,
        ...(typeof project === 'string' && { project }),
        ...(standalone === true && { standalone }),
        ...(typeof title === 'string' && { title }),
        ...(typeof lastModel === 'string' && { lastModel }),
        ...(typeof activityAt === 'number' && { activityAt }),
        ...(typeof lastMessage === 'string' && { lastMessage }),
        ...(archived === true && { archived }),
      },
    ];
  });
}

export function readQueuedSends(value: unknown): QueuedSend[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isPlainObject).flatMap(({ id, session, text, state, error }): QueuedSend[] => {
    if (typeof id !== 'string' || typeof session !== 'string') return [];
    return [
      {
        id,
        session,
        text: optionalString(text) ?? '',
        state: optionalString(state) ?? '',
        error: optionalString(error),
      },
    ];
  });
}

export function readTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((text) => typeof text === 'string') : [];
}

/** The session that a send, a command or a queue entry went to, or the app that stood in its way. */
export function readSendReply(value: unknown): { session?: string; appIssue?: AppIssue } {
  if (!isPlainObject(value)) return {};
  const { session, appIssue } = value;
  if (isPlainObject(appIssue) && typeof appIssue.message === 'string') {
    return { appIssue: { message: appIssue.message, app: optionalString(appIssue.app) ?? '' } };
  }
  return { session: optionalString(session) };
}

/** A message that was taken back; nothing when the answer has no text. */
export function readRestoreDraft(value: unknown): RestoreDraft | undefined {
  return isPlainObject(value) && typeof value.text === 'string' ? (value as unknown as RestoreDraft) : undefined;
}
