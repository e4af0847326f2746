import { setTimeout as wait } from 'node:timers/promises';
import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { CodeHost } from '../host/code-host';
import type { Session } from '../sessions/session';
import type { ChatRequest } from '../shared/model-client';
import type { Turn } from './agent-loop';
import { retryPause } from './failures';
import type { ChosenModel, ModelTask } from './models';
import { conversation } from './prompt';

/** Share of a model's context after which the next step might not fit. */
const FULL = 0.8;

const REQUEST =
  'The conversation so far no longer fits. Write what whoever goes on with it has to know, and nothing else: what the ' +
  'user asked for and decided, in their words where these matter; what was done, with the paths of changed files; ' +
  'what was found out; what is left to do and what comes next.';

/** The newest reply tells how much the conversation takes. */
export function isNearlyFull(session: Session, model: ModelEntry | undefined): boolean {
  const newest = session.visible().findLast((message) => message.type === 'assistant');
  if (newest?.type !== 'assistant' || !newest.tokens || !model?.context) return false;
  // What is digested already counts no more.
  if (session.records.digest?.after === newest.id) return false;
  const { input, output, reasoning, cache } = newest.tokens;
  return input + output + reasoning + cache.read + cache.write > FULL * model.context;
}

/** Puts a digest in the place of everything so far. What the user sees stays as it is. */
export async function compact(turn: Omit<Turn, 'checkpoints'>, model: ChosenModel): Promise<void> {
  const { host, session, signal, task } = turn;
  const last = session.visible().findLast((message) => message.type !== 'user' || message.id !== turn.id);
  if (!last) return;
  session.show({ compacting: true, compactionFailed: false });
  try {
    const scope = { host, session };
    const messages = [...(await conversation(scope, false)), { role: 'user' as const, content: REQUEST }];
    const request = { model: model.id, messages: shorten(messages, model.entry?.context) };
    const text = await writeDigest(host, request, { ...task, kind: 'compaction', step: 0 }, signal);
    signal.throwIfAborted();
    if (!text.trim()) throw new Error('The model gave no summary. Try again or choose another model.');
    session.keep({ set: { digest: { after: last.id, text } } });
  } catch (error) {
    if (!signal.aborted) session.show({ compactionFailed: true });
    throw error;
  } finally {
    session.show({ compacting: false });
  }
}

async function writeDigest(
  host: CodeHost,
  request: ChatRequest,
  task: ModelTask,
  signal: AbortSignal,
): Promise<string> {
  for (let attempt = 0; ; attempt++) {
    try {
      let text = '';
      for await (const piece of host.models.reply(request, task, signal)) if (piece.type === 'text') text += piece.text;
      return text;
    } catch (error) {
      const pause = signal.aborted ? undefined : retryPause(error, attempt);
      if (pause === undefined) throw error;
      await wait(pause, undefined, { signal });
    }
  }
}

/** Long answers of tools are what fills a context; their beginnings are enough for a summary. */
function shorten<T extends { role: string; content: unknown }>(messages: T[], context = 32_000): T[] {
  // About four characters a token, with room for the answer.
  const room = (context * 4 * FULL) / 2;
  const share = Math.max(400, Math.floor(room / Math.max(1, messages.length)));
  return messages.map((message) =>
    message.role === 'tool' && typeof message.content === 'string' && message.content.length > share
      ? { ...message, content: `${message.content.slice(0, share)}…` }
      : message,
  );
}
