import { setTimeout as wait } from 'node:timers/promises';
import type { ChatRequest } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import type { AssistantMessage, ToolPart } from '@varnok/desktop/shared/session-records';
import type { CodeHost } from '../host/code-host';
import type { Checkpoints } from '../sessions/checkpoints';
import type { Session } from '../sessions/session';
import { brokenReply, GO_ON } from './broken-reply';
import { compact, isNearlyFull } from './compaction';
import { conversation } from './conversation';
import { isOverflow, retryPause } from './failures';
import { goalReminder, isPausedByUser } from './goals';
import type { ChosenModel, ModelTask } from './models';
import { type OfferedTools, toolsFor } from './offered-tools';
import { systemPrompt, toolSchemas } from './prompt';
import { dropReply, failReply, newReply, streamReply } from './reply';
import { runCalls } from './tool-calls';

/** One turn at work: a request of the user and everything done for it. */
export interface Turn {
  host: CodeHost;
  session: Session;
  /** The user message; a subagent's first message for a subagent. */
  id: string;
  task: Omit<ModelTask, 'step'>;
  checkpoints: Checkpoints;
  signal: AbortSignal;
}

/** So many steps in a row that brought nothing: the model will not find out by itself. */
const MAX_IDLE_STEPS = 8;

const STUCK = 'The model keeps making calls that fail or tell it nothing new. Try again, or choose another model.';

/** Lets the model work until it has nothing more to do. Throws when it fails or is stopped. */
export async function runTurn(turn: Turn): Promise<void> {
  const { host, session, signal } = turn;
  const scope = { host, session };
  let idle = 0;
  let last = '';
  let makesRoom = true;
  for (let step = 0; ; step++) {
    const model = await host.models.choose(session.records.choice);
    signal.throwIfAborted();
    if (makesRoom && host.settings.current.compaction && isNearlyFull(session, model.entry)) {
      makesRoom = await makeRoom(turn, model);
    }
    const offered = await toolsFor(scope);
    const { tools } = offered;
    const message = await askModel(turn, model, offered, step);
    const calls = message.content.filter((part): part is ToolPart => part.type === 'tool');
    if (calls.length > 0) {
      const failed = await runCalls(turn, message.id, calls, tools);
      const outcome = JSON.stringify(calls.map(({ name, state }) => [name, state.input, state.content]));
      // Whoever waits for something may well ask again and again, but that takes a command.
      const repeats = outcome === last && calls.every(({ name }) => !tools.get(name)?.changes);
      idle = repeats || failed.length === calls.length ? idle + 1 : 0;
      last = outcome;
      if (isPausedByUser(session)) return;
      if (idle === MAX_IDLE_STEPS) throw new ModelError(STUCK, { type: 'provider.invalid-output', message: STUCK });
    } else {
      const reminder = goalReminder(session);
      if (!reminder) return;
      session.keep({ message: reminder });
    }
    signal.throwIfAborted();
  }
}

/** Compacts in time. Where that fails the next request may still fit, or tells what is wrong. */
async function makeRoom(turn: Turn, model: ChosenModel): Promise<boolean> {
  try {
    await compact(turn, model);
    return true;
  } catch {
    turn.signal.throwIfAborted();
    turn.session.show({ compactionFailed: false });
    return false;
  }
}

/** One reply of the model, tried again when what went wrong may pass. */
async function askModel(
  turn: Turn,
  model: ChosenModel,
  { tools, note }: OfferedTools,
  step: number,
): Promise<AssistantMessage> {
  const { host, session, signal } = turn;
  let shortened = false;
  const goesOn = brokenReply(session) !== undefined;
  for (let attempt = 0; ; attempt++) {
    const scope = { host, session };
    const half = brokenReply(session);
    const said = await conversation(scope, model.entry?.context);
    if (half && goesOn) said.push(GO_ON);
    else if (half) said.pop();
    const request: ChatRequest = {
      model: model.id,
      effort: model.effort,
      vision: model.entry?.vision !== false,
      messages: [{ role: 'system', content: await systemPrompt(scope, note) }, ...said],
      tools: toolSchemas(tools.values()),
    };
    signal.throwIfAborted();
    const message = newReply(model, half);
    try {
      await streamReply(turn, request, message, tools, { ...turn.task, step });
      return message;
    } catch (error) {
      signal.throwIfAborted();
      const overflow = isOverflow(error) && host.settings.current.compaction && !shortened;
      const pause = retryPause(error, attempt, session);
      if (!overflow && pause === undefined) {
        if (error instanceof ModelError) failReply(session, message, error, half);
        else dropReply(session, message, half);
        throw error;
      }
      dropReply(session, message, half);
      session.show({ text: {}, reasoning: {} });
      host.emit('canvas.step.discarded', { assistantMessageID: message.id, sessionID: session.id });
      if (overflow) {
        shortened = true;
        const open = brokenReply(session);
        // Where there is nothing else to shorten, the text itself is.
        const isAlone = goesOn && session.visible().every(({ id }) => id === turn.id || id === open?.id);
        await compact(turn, model, isAlone ? undefined : open);
        continue;
      }
      session.show({ retrying: true });
      await wait(pause, undefined, { signal });
    } finally {
      if (!signal.aborted) session.show({ text: {}, reasoning: {}, retrying: false });
    }
  }
}
