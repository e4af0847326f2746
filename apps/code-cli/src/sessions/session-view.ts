/*
 * Turns a session's records and live state into what the page shows. `sessionView` builds
 * everything but the messages, and its callers add those newest first, either all or just the ones
 * that changed. Events and subagent views share this base; a subagent's view also gets times and
 * what it waits for. A folder without a session gets a fixed empty view instead.
 */
import type {
  CodeViewEvent,
  InboxEntry,
  Message,
  PermissionProfile,
  SessionMode,
  SessionTimes,
  SessionView,
  UserMessage,
} from '@varnok/desktop/shared/session-records';
import { objectiveOf, restoredDraft } from './restored-draft';
import type { ChangedMessages, Session } from './session';

/**
 * Draft events share this one object without a copy, so a write to one view would show in the
 * others.
 */
const EMPTY_VIEW: SessionView = {
  status: 'ready',
  session: null,
  messages: [],
  liveText: {},
  liveReasoning: {},
  toolProgress: {},
  permissions: [],
  forms: [],
  inbox: [],
  retrying: false,
  compacting: false,
  compactionFailed: false,
  executionFailed: false,
  admissionUncertain: false,
};

/** What the page is told of a session: everything, or only the given messages beside the rest. */
export function sessionEvent(session: Session, only: ChangedMessages): CodeViewEvent {
  const { records, live } = session;
  return {
    directory: records.directory,
    view: { ...sessionView(session), messages: newestFirst(session, only) },
    working: live.working,
    busy: live.working,
    mode: records.mode,
    permissions: records.permissions,
  };
}

/** The unsent draft of a folder. */
export function draftEvent(directory: string, mode: SessionMode, permissions: PermissionProfile): CodeViewEvent {
  return { directory, view: EMPTY_VIEW, working: false, busy: false, mode, permissions };
}

/** The view of a subagent, which is asked for instead of sent. */
export function subagentView(session: Session): SessionView {
  const view = { ...sessionView(session), messages: newestFirst(session, 'all') };
  const { id, records } = session;
  // This replaces the `session` from `sessionView` as a whole, so `revert` doesn't come along.
  return { ...view, session: { id, title: records.title, ...sessionTimes(session), waiting: waitingFor(session) } };
}

/** When the last turn began and ended, and how. */
export function sessionTimes({ records, messages, live }: Session): { time: SessionTimes; outcome?: string } {
  const begun = messages.findLast((message) => message.type === 'user');
  const ended = messages.findLast((message) => message.type === 'idle');
  const busy = begun?.type === 'user' ? begun.time.created : undefined;
  // While a turn runs, the last `idle` message belongs to an earlier one, so neither its time nor
  // its outcome is told. With a turn begun at 100 and ended at 160, `idle` is 160; once a message
  // at 200 is being worked on, `busy` is 200 and `idle` is undefined.
  const idle = ended?.type === 'idle' && !live.working ? ended.time.created : undefined;
  return {
    time: { created: records.created, updated: live.updated ?? idle ?? busy, busy, idle },
    ...(ended?.type === 'idle' && idle !== undefined ? { outcome: ended.outcome } : {}),
  };
}

/** What a session waits for; nothing while it works or rests. */
export function waitingFor({ live }: Session): string | undefined {
  // When both are open, the approval is named first.
  if (live.permissions.length > 0) return 'approval';
  return live.forms.length > 0 ? 'answer' : undefined;
}

function sessionView({ id, records, live }: Session): Omit<SessionView, 'messages'> {
  // The latest step back alone decides where the hidden part begins; without one there is no
  // `revert`.
  const hidden = records.stepsBack.at(-1)?.message;
  return {
    status: live.status,
    error: live.error,
    session: { id, title: records.title, ...(hidden ? { revert: { messageID: hidden } } : {}) },
    liveText: live.text,
    liveReasoning: live.reasoning,
    toolProgress: live.progress,
    permissions: live.permissions,
    forms: live.forms,
    inbox: records.queue.map(inboxEntry),
    returned: records.returned?.map((message) => ({ id: message.id, draft: restoredDraft(message) })),
    retrying: live.retrying,
    compacting: live.compacting,
    compactionFailed: live.compactionFailed,
    executionFailed: live.executionFailed,
    admissionUncertain: false,
  };
}

function newestFirst(session: Session, only: ChangedMessages): Message[] {
  // `toReversed` makes a new array, so the session keeps its own order.
  if (only === 'all') return session.messages.toReversed();
  const wanted = new Set(only);
  const found: Message[] = [];
  // What changes is nearly always among the newest.
  for (let place = session.messages.length - 1; place >= 0 && wanted.size > 0; place--) {
    const message = session.messages[place];
    // `delete` is true just for an id still wanted, so it tests and counts down at once. With
    // messages a, b, c, d and changes to b and d, this finds d, then b, and stops before a.
    if (message && wanted.delete(message.id)) found.push(message);
  }
  // An id that the session doesn't have is passed over silently, after a walk through all
  // messages.
  return found;
}

function inboxEntry(message: UserMessage): InboxEntry {
  const { id, skills, files = [] } = message;
  const text = objectiveOf(message) ?? message.text;
  // A file needs both a `uri` and a `mention` to be listed, so a picture sent as mere `data` is
  // left out.
  const named = files.flatMap(({ uri, name, mention }) => (uri && mention ? [{ uri, name, mention }] : []));
  return { id, type: 'user', payload: { text, skills, files: named } };
}
