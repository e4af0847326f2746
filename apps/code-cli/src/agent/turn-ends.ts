import { NOTICE_PART } from '@varnok/desktop/shared/message-texts';
import type { IdleMessage, UserMessage } from '@varnok/desktop/shared/session-records';
import { objectiveOf } from '../sessions/restored-draft';
import { newMessageId, partKey, type Session, type SessionChange } from '../sessions/session';
import { isBrokenText } from './broken-reply';
import { CUT_OFF, type TurnFailure } from './failures';
import { pauseGoal, withGoal } from './goals';
import { settleText } from './reply';

/* What a session keeps of how its turns begin and end. */

export type Outcome = IdleMessage['outcome'];

/** A goal counts from the turn that begins with it, not while its message waits. */
export function opening(session: Session, message: UserMessage): SessionChange[] {
  const objective = objectiveOf(message);
  const begun = objective === undefined ? [] : [{ set: { goal: { objective, status: 'active' as const } } }];
  return [...withoutHidden(session), { message }, ...begun];
}

/** What takes the last turn up again: its end is gone, and a goal that its failure has paused goes on. */
export const reopening = (session: Session): SessionChange[] => [
  ...withoutHidden(session),
  ...withoutEnd(session),
  ...withGoal(session),
];

/** A new message ends the time in which a step back can be undone. */
function withoutHidden(session: Session): SessionChange[] {
  const hidden = session.records.stepsBack.at(-1);
  return hidden ? [{ cut: hidden.message }, { set: { stepsBack: [] } }] : [];
}

/** Takes away how the last turn ended, and asks the model to go on if it had the last word. */
function withoutEnd(session: Session): SessionChange[] {
  const messages = session.visible();
  const end = messages.findLastIndex((message) => {
    const empty =
      message.type === 'assistant' && message.error && message.content.every((part) => part.id === NOTICE_PART);
    return message.type !== 'idle' && !empty;
  });
  const first = messages[end + 1];
  const last = messages[end];
  const changes: SessionChange[] = first ? [{ cut: first.id }] : [];
  // The notes on a compacted conversation stand for what is left of it, too.
  const { digest } = session.records;
  if (last && digest && messages.slice(end + 1).some(({ id }) => id === digest.after)) {
    changes.push({ set: { digest: { ...digest, after: last.id } } });
  }
  // A text that broke off goes on by itself.
  if (last?.type === 'assistant' && !isBrokenText(last) && last.content.every((part) => part.type === 'text')) {
    const text = 'Go on where you stopped.';
    changes.push({ message: { type: 'synthetic', id: newMessageId(), text, time: { created: Date.now() } } });
  }
  return changes;
}

/** The last word on a turn. */
export function endTurn(session: Session, outcome: Outcome, failure?: TurnFailure): void {
  closeReply(session);
  if (failure) {
    pauseGoal(session, failure.sentence);
    explain(session, failure);
  }
  const error = failure ? { error: failure.failure } : {};
  session.keepIfPossible({
    message: { type: 'idle', id: newMessageId(), outcome, ...error, time: { created: Date.now() } },
  });
}

/** A failure between two replies has no message that could tell it. */
function explain(session: Session, { sentence, failure }: TurnFailure): void {
  const last = session.messages.at(-1);
  if (last?.type === 'assistant' && last.error) return;
  const now = Date.now();
  session.keepIfPossible({
    message: {
      type: 'assistant',
      id: newMessageId(),
      content: [{ type: 'text', id: NOTICE_PART, text: sentence }],
      error: failure,
      time: { created: now, completed: now },
    },
  });
}

/** Keeps what the newest reply said so far, and ends the calls that nobody waits for any more. */
function closeReply(session: Session): void {
  const reply = session.messages.at(-1);
  if (reply?.type !== 'assistant') return;
  let changed = reply.time.completed === undefined;
  if (changed) settleText(session, reply);
  for (const part of reply.content) {
    if (part.type !== 'tool' || ['queued', 'completed', 'error', 'failed'].includes(part.state.status)) continue;
    changed = true;
    // Of a call that was still being written, nothing has begun.
    if (part.state.status === 'streaming') {
      part.state.status = 'queued';
      continue;
    }
    // Its subagent can still be looked at.
    const { sessionID } = session.live.progress[partKey(reply.id, part.id)] ?? part.state.metadata ?? {};
    const metadata = { sessionID, status: 'cancelled' };
    part.state = {
      ...part.state,
      status: 'error',
      metadata,
      error: { message: `Stopped before it was done.${sessionID ? ` (sessionID: ${sessionID})` : ''}` },
    };
  }
  if (!changed) return;
  reply.time.completed ??= Date.now();
  session.keepIfPossible({ message: reply });
}

/** A session that was at work when the host ended: its turn can be resumed. */
export function recover(session: Session): void {
  const last = session.messages.at(-1);
  if (!last || last.type === 'idle') return;
  closeReply(session);
  pauseGoal(session, 'Varnok ended in between.');
  const now = Date.now();
  const error = CUT_OFF;
  session.keepIfPossible({
    message: { type: 'assistant', id: newMessageId(), content: [], error, time: { created: now, completed: now } },
  });
  session.keepIfPossible({
    message: { type: 'idle', id: newMessageId(), outcome: 'failed', error, time: { created: now } },
  });
}
