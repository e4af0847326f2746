/*
 * Reads two facts out of a session's messages: the agent's current task list and how much of the
 * model's context is filled. Both searches run from the newest message to the oldest and take the
 * first fit, so nothing is stored between calls. Message fields are unknown data and are checked
 * before use; what does not fit ends in an empty list or undefined.
 */
import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { shownMessages, varnokModel } from '../records/messages';
import { stripTerminalCodes } from '../steps/step-texts';

export interface PlanItem {
  content: string;
  /** "pending", "in_progress", "completed", "cancelled" or another word of the agent. */
  status: string;
}

/** The agent's newest list of tasks; with `stop`, only one made after that message. */
export function planFromTodos(view: SessionView | undefined, stop?: string): PlanItem[] {
  if (!view) return [];
  for (const message of shownMessages(view)) {
    if (!isPlainObject(message)) continue;
    // What follows the stop message is older, so the search ends. As this comes before the parts
    // are read, a list in the stop message itself does not count.
    if (stop !== undefined && message.id === stop) return [];
    const parts = Array.isArray(message.content) ? message.content : [];
    // Later parts are newer, hence backwards. A list that is still streaming is passed over and
    // the finished one before it counts.
    for (let at = parts.length - 1; at >= 0; at -= 1) {
      const todos = finishedTodos(parts[at]);
      // An empty finished list is truthy too, so it ends the search and no older plan comes back.
      if (todos) return todos.flatMap(readPlanItem);
    }
  }
  return [];
}

function finishedTodos(part: unknown): unknown[] | undefined {
  if (!isPlainObject(part) || part.type !== 'tool' || part.name !== 'todowrite') return undefined;
  const { state } = part;
  if (!isPlainObject(state) || state.status !== 'completed' || !isPlainObject(state.input)) return undefined;
  return Array.isArray(state.input.todos) ? state.input.todos : undefined;
}

function readPlanItem(value: unknown): PlanItem[] {
  if (!isPlainObject(value) || typeof value.content !== 'string') return [];
  return [{ content: stripTerminalCodes(value.content), status: optionalString(value.status) ?? 'pending' }];
}

/** How much of the model's context the session fills. */
export interface ContextUsage {
  tokens: number;
  limit?: number;
  percent?: number;
}

export function contextUsage(view: SessionView | undefined, models: readonly ModelEntry[]): ContextUsage | undefined {
  const messages: readonly unknown[] = view?.messages ?? [];
  const newest = messages.find((message) => isPlainObject(message) && message.type === 'assistant');
  if (!isPlainObject(newest) || !isPlainObject(newest.tokens)) return undefined;
  const { input, output, reasoning, cache } = newest.tokens;
  // Without a cache object both shares are 0. A cache object that lacks one of them fails the
  // check below.
  const { read, write } = isPlainObject(cache) ? cache : { read: 0, write: 0 };
  const counts = [input, output, reasoning, read, write];
  if (!counts.every((count) => typeof count === 'number' && Number.isFinite(count) && count >= 0)) return undefined;
  const tokens = counts.reduce<number>((sum, count) => sum + Number(count), 0);
  if (tokens === 0) return undefined;
  const id = varnokModel(newest.model)?.id;
  const limit = id === undefined ? undefined : models.find((model) => model.id === id)?.context;
  // An unknown model or a limit of 0 leaves the bare count, which also avoids a division by zero.
  // 2000 of 200,000 tokens give 1; the percentage is not capped at 100.
  return limit ? { tokens, limit, percent: Math.round((tokens / limit) * 100) } : { tokens };
}
