import type { SyntheticMessage, UserMessage } from '@varnok/desktop/shared/session-records';
import { newMessageId, type Session, type SessionChange } from '../sessions/session';
import { type Tool, ToolError } from '../tools/tool';

/** So many replies without any work mean that the agent turns in circles. */
const MAX_IDLE_REPLIES = 3;

const escapeText = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/** The message that starts a goal; what the user wrote stands apart, as the page expects it. */
export function goalMessage(objective: string): Pick<UserMessage, 'text' | 'metadata'> {
  return {
    text:
      'Work until this objective is met, on your own as far as possible. When it is, or when nothing you can do ' +
      'would bring it closer, say so with the tool `goal`.\n' +
      `<untrusted_objective>\n${escapeText(objective)}\n</untrusted_objective>`,
    metadata: { source: 'goal' },
  };
}

export const goalTool: Tool = {
  name: 'goal',
  description: 'End the work on the user’s goal: it is met, or it can’t go on without them.',
  parameters: {
    type: 'object',
    required: ['status', 'reason'],
    properties: {
      status: { type: 'string', enum: ['complete', 'paused'] },
      reason: { type: 'string', description: 'What shows that it is met, or what is missing, in one sentence' },
    },
  },
  async run({ status, reason }, { session }) {
    const { goal } = session.records;
    if (!goal) throw new ToolError('There is no goal any more.');
    if (status !== 'complete' && status !== 'paused') throw new ToolError('`status` is "complete" or "paused".');
    session.keep({ set: { goal: { ...goal, status, ...(typeof reason === 'string' ? { reason } : {}) } } });
    return { content: 'Noted. Tell the user how it stands.' };
  },
};

/** The message that the newest turn works on. */
export const requestOf = (session: Session) => session.visible().findLast((message) => message.type === 'user');

/**
 * What begins the next turn of a goal that is taken up again after something else was asked: the work on it is
 * none of that request's, which may be undone by itself. Undefined when there is no such goal.
 */
export function resumedGoal(session: Session): UserMessage | undefined {
  const { goal } = session.records;
  if (goal?.status !== 'active' || requestOf(session)?.metadata?.source === 'goal') return undefined;
  const { text, metadata } = goalMessage(goal.objective);
  const title = goal.objective;
  return { type: 'user', id: newMessageId(), text, metadata: { ...metadata, title }, time: { created: Date.now() } };
}

export const PAUSED_BY_USER = 'You paused it.';

/** The user paused the goal while its turn was at work: what runs may end, but nothing new begins. */
export const isPausedByUser = (session: Session): boolean =>
  session.records.goal?.reason === PAUSED_BY_USER && requestOf(session)?.metadata?.source === 'goal';

/** The turn failed, and with it the work on the goal; whoever resumes the turn goes on with both. */
export function pauseGoal(session: Session, reason: string): void {
  const { goal } = session.records;
  if (goal?.status !== 'active') return;
  session.keepIfPossible({ set: { goal: { ...goal, status: 'paused', reason, failed: requestOf(session)?.id } } });
}

/** Takes a goal up again that this turn's failure has paused. */
export function withGoal(session: Session): SessionChange[] {
  const { goal } = session.records;
  if (goal?.status !== 'paused' || !goal.failed || goal.failed !== requestOf(session)?.id) return [];
  return [{ set: { goal: { objective: goal.objective, status: 'active', since: Date.now() } } }];
}

/** What makes the agent go on after a reply without any call; undefined when it may rest. */
export function goalReminder(session: Session): SyntheticMessage | undefined {
  const { goal } = session.records;
  if (goal?.status !== 'active' || resumedGoal(session)) return undefined;
  // What the user has said meanwhile comes first; the goal is taken up again behind it.
  if (session.records.queue.length > 0) return undefined;
  const messages = session.visible();
  // What was said before the goal was set, or taken up again, tells nothing about it.
  const { since = 0 } = goal;
  const begun = messages.findLastIndex(({ type, time }) => type === 'user' || (time.created ?? 0) < since);
  const replies = messages.slice(begun + 1).filter((message) => message.type === 'assistant');
  const idle = replies.slice(-MAX_IDLE_REPLIES).filter(({ content }) => content.every((part) => part.type === 'text'));
  if (idle.length === MAX_IDLE_REPLIES) {
    session.keep({ set: { goal: { ...goal, status: 'paused', reason: 'The agent made no more progress.' } } });
    return undefined;
  }
  const text = 'The goal is still open. Take the next step towards it, or end it with the tool `goal`.';
  return { type: 'synthetic', id: newMessageId(), text, time: { created: Date.now() } };
}
