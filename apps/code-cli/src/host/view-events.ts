import type { CodeEventName } from '@varnok/desktop/shared/code-protocol';
import type { ChangedMessages, Session } from '../sessions/session';
import { sessionEvent } from '../sessions/session-view';

/*
 * Each change of a session is told to the page, but at most once a display
 * frame, and as "view.part" with only the messages that changed. A whole "view"
 * is sent at the first change after the start, when a session is opened and
 * when a message has gone.
 */

const FRAME_MS = 1000 / 60;
/** For a session that is not on screen only its marks matter, and those are never late by more than this. */
const HIDDEN_MS = 250;
/** The reader is behind: wait for it instead of piling up states that are old when read. */
const MAX_WAITING_BYTES = 1024 * 1024;

export interface ViewEvents {
  changed: (session: Session, messages: ChangedMessages) => void;
  /** Sends the whole state at once. */
  send(session: Session): void;
  /** Sends what is due without waiting for the frame. */
  flush(session: Session): void;
  /** The session on screen; undefined while that is not known, null for none. */
  visible(session: string | null): void;
  forget(id: string): void;
}

export interface ViewEventOptions {
  emit: (event: CodeEventName, data?: unknown) => void;
  /** Bytes written that nobody has read yet. */
  waitingBytes: () => number;
}

export function createViewEvents({ emit, waitingBytes }: ViewEventOptions): ViewEvents {
  const due = new Map<Session, { messages: Set<string> | 'all'; from: number }>();
  const told = new Set<string>();
  const last = new Map<string, number>();
  let onScreen: string | null | undefined;
  let timer: NodeJS.Timeout | undefined;
  let timerAt = Number.POSITIVE_INFINITY;

  const wake = (at: number) => {
    if (at >= timerAt) return;
    clearTimeout(timer);
    timerAt = at;
    timer = setTimeout(frame, Math.max(0, at - performance.now()));
  };

  const tell = (session: Session, messages: ChangedMessages) => {
    const whole = messages === 'all' || !told.has(session.id);
    told.add(session.id);
    last.set(session.id, performance.now());
    emit(whole ? 'view' : 'view.part', sessionEvent(session, whole ? 'all' : messages));
  };

  const pause = (session: Session) => (onScreen === undefined || onScreen === session.id ? FRAME_MS : HIDDEN_MS);

  const frame = () => {
    timerAt = Number.POSITIVE_INFINITY;
    const now = performance.now();
    if (waitingBytes() > MAX_WAITING_BYTES) return wake(now + FRAME_MS);
    let next = Number.POSITIVE_INFINITY;
    for (const [session, { messages, from }] of due) {
      if (from > now) {
        next = Math.min(next, from);
        continue;
      }
      due.delete(session);
      tell(session, messages === 'all' ? 'all' : [...messages]);
    }
    if (due.size > 0) wake(next);
  };

  return {
    changed(session, messages) {
      // Subagents are asked for, and a view of theirs would notify the user.
      if (session.records.parent) return;
      const waiting = due.get(session);
      if (!waiting) {
        const from = Math.max(performance.now(), (last.get(session.id) ?? Number.NEGATIVE_INFINITY) + pause(session));
        due.set(session, { messages: messages === 'all' ? 'all' : new Set(messages), from });
        // Runs after the changes of this moment, so that they share an event.
        wake(from);
      } else if (messages === 'all') waiting.messages = 'all';
      else if (waiting.messages !== 'all') for (const id of messages) waiting.messages.add(id);
    },
    send(session) {
      if (session.records.parent) return;
      due.delete(session);
      tell(session, 'all');
    },
    flush(session) {
      const waiting = due.get(session);
      if (!waiting) return;
      due.delete(session);
      tell(session, waiting.messages === 'all' ? 'all' : [...waiting.messages]);
    },
    visible(session) {
      onScreen = session;
    },
    forget(id) {
      told.delete(id);
      last.delete(id);
      for (const session of due.keys()) if (session.id === id) due.delete(session);
    },
  };
}
