import { applyViewPart, type CodeViewEvent } from '../shared/session-records';

/**
 * Tells by the events of a task's session whether the turn that its message began is over.
 * Most of them bring only the messages that have changed. A goal has many turns; whether
 * it has been reached is asked for.
 */
export function turnEnd(message: string, goal: boolean): (name: string, event: CodeViewEvent) => boolean {
  let last: CodeViewEvent | undefined;
  return (name, event) => {
    last = name === 'view.part' ? applyViewPart(last, event) : event;
    const { status, messages } = last.view;
    if (status === 'error' || status === 'closed') return true;
    if (goal) return false;
    // The newest come first.
    const at = messages.findIndex(({ id }) => id === message);
    return messages.slice(0, Math.max(0, at)).some(({ type }) => type === 'idle' || type === 'user');
  };
}
