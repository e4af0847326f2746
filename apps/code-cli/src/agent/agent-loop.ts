import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { CanvasToolDelta } from '@varnok/desktop/shared/code-protocol';
import type { AssistantMessage, ToolPart, ToolState } from '@varnok/desktop/shared/session-records';
import { isRecord } from '@varnok/desktop/shared/values';
import type { CodeHost } from '../host/code-host';
import { goalReminder } from '../sessions/goals';
import { newMessageId, partKey, type Session, type SessionChange } from '../sessions/session';
import type { Checkpoints } from '../sessions/snapshots';
import { type ChatRequest, ModelError, withoutKey } from '../shared/model-client';
import { type Tool, type ToolCall, ToolError, type ToolResult } from '../tools/tool';
import { toolsFor } from '../tools/tool-table';
import { compact, isNearlyFull } from './compaction';
import type { ChosenModel, ModelTask, PlayedResult } from './models';
import { askPermission } from './permissions';
import { conversation, NOTICE_PART, systemPrompt, toolSchemas } from './prompt';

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

/** Waits before a failed step is tried again. */
const RETRY_MS = [500, 2000, 5000];
const MAX_RETRY_MS = 30_000;
/** The page parses streamed arguments anew with every piece, so they come in larger ones. */
const DELTA_MS = 40;
/** A long reply is kept now and then while it comes, ever more rarely: each time it is written whole. */
const KEEP_MS = 2000;

/** Lets the model work until it has nothing more to do. Throws when it fails or is stopped. */
export async function runTurn(turn: Turn): Promise<void> {
  const { host, session, signal } = turn;
  const scope = { host, session };
  for (let step = 0; ; step++) {
    const model = await host.models.choose(session.records.choice);
    signal.throwIfAborted();
    if (host.settings.current.compaction && isNearlyFull(session, model.entry)) await compact(turn, model);
    const tools = await toolsFor(scope);
    const message = await askModel(turn, model, tools, step);
    const calls = message.content.filter((part): part is ToolPart => part.type === 'tool');
    if (calls.length > 0) await runCalls(turn, message.id, calls, tools);
    else {
      const reminder = goalReminder(session);
      if (!reminder) return;
      session.keep({ message: reminder });
    }
    signal.throwIfAborted();
  }
}

/** One reply of the model, tried again when what went wrong may pass. */
async function askModel(
  turn: Turn,
  model: ChosenModel,
  tools: Map<string, Tool>,
  step: number,
): Promise<AssistantMessage> {
  const { host, session, signal } = turn;
  let shortened = false;
  for (let attempt = 0; ; attempt++) {
    const scope = { host, session };
    const request: ChatRequest = {
      model: model.id,
      effort: model.effort,
      messages: [
        { role: 'system', content: await systemPrompt(scope) },
        ...(await conversation(scope, model.entry?.vision !== false)),
      ],
      tools: toolSchemas(tools.values()),
    };
    signal.throwIfAborted();
    const message = newReply(model);
    try {
      await streamReply(turn, request, message, tools, { ...turn.task, step });
      return message;
    } catch (error) {
      signal.throwIfAborted();
      const failure = error instanceof ModelError ? error : undefined;
      const overflow = failure?.failure.type === 'provider.context-overflow' && !shortened;
      const retry = failure?.passing && attempt < RETRY_MS.length;
      if (!overflow && !retry) {
        failReply(session, message, error);
        throw error;
      }
      session.keepIfPossible({ cut: message.id });
      host.emit('canvas.step.discarded', { assistantMessageID: message.id, sessionID: session.id });
      if (overflow) {
        shortened = true;
        await compact(turn, model);
        continue;
      }
      session.show({ retrying: true });
      await wait(Math.min(failure?.retryAfterMs ?? RETRY_MS[attempt] ?? 0, MAX_RETRY_MS), undefined, { signal });
    } finally {
      if (!signal.aborted) session.show({ text: {}, reasoning: {}, retrying: false });
    }
  }
}

const newReply = ({ id, effort }: ChosenModel): AssistantMessage => ({
  type: 'assistant',
  id: newMessageId(),
  model: { providerID: 'varnok', id, ...(effort ? { variant: effort } : {}) },
  content: [],
  time: { created: Date.now() },
});

interface StreamedCall {
  part: ToolPart;
  json: string;
  /** Arguments not yet told to the page, and when it last was. */
  untold: string;
  toldAt: number;
}

const playedResults = new WeakMap<ToolPart, PlayedResult>();

async function streamReply(
  { host, session, signal }: Turn,
  request: ChatRequest,
  message: AssistantMessage,
  tools: Map<string, Tool>,
  task: ModelTask,
): Promise<void> {
  const calls = new Map<number, StreamedCall>();
  const follow = (call: StreamedCall, phase: string) => {
    if (!tools.get(call.part.name)?.followed) return;
    tellArguments(host, session, message.id, call.part, phase, call.untold);
    call.untold = '';
    call.toldAt = performance.now();
  };
  session.showMessage(message);
  let [keepAt, pause] = [performance.now() + KEEP_MS, KEEP_MS];
  for await (const piece of host.models.reply(request, task, signal)) {
    signal.throwIfAborted();
    session.live.updated = Date.now();
    if (piece.type === 'text') {
      const last = message.content.at(-1);
      const part =
        last?.type === 'text' ? last : { type: 'text' as const, id: `txt_${message.content.length}`, text: '' };
      if (part !== last) message.content.push(part);
      const key = partKey(message.id, part.id);
      const text = (session.live.text[key] ?? '') + piece.text;
      session.live.text[key] = text;
      if (part === last) session.show({});
      else session.showMessage(message);
      if (performance.now() > keepAt) {
        settleText(session, message);
        session.keep({ message });
        pause *= 1.5;
        keepAt = performance.now() + pause;
      }
    } else if (piece.type === 'reasoning') {
      const key = partKey(message.id, 'reasoning');
      session.show({ reasoning: { [key]: (session.live.reasoning[key] ?? '') + piece.text } });
    } else if (piece.type === 'call') {
      let call = calls.get(piece.index);
      if (!call) {
        const state: ToolState = { status: 'streaming', input: {} };
        const part: ToolPart = { type: 'tool', id: `call_${randomUUID().replaceAll('-', '')}`, name: '', state };
        call = { part, json: '', untold: '', toldAt: 0 };
        calls.set(piece.index, call);
        message.content.push(part);
      }
      if (piece.name && !call.part.name) {
        call.part.name = piece.name;
        session.showMessage(message);
      }
      call.json += piece.arguments;
      call.untold += piece.arguments;
      if (performance.now() - call.toldAt > DELTA_MS) follow(call, 'streaming');
    } else if (piece.type === 'played') {
      const call = calls.get(piece.index);
      if (call) playedResults.set(call.part, piece.result);
    } else if (piece.type === 'status') session.show({ status: piece.status });
    else {
      message.finish = calls.size > 0 ? 'tool_calls' : piece.finish;
      message.tokens = piece.tokens;
    }
  }
  signal.throwIfAborted();
  settleText(session, message);
  for (const call of calls.values()) {
    follow(call, 'ended');
    readArguments(call);
  }
  message.time.completed = Date.now();
  session.keep({ message });
}

/** What was streamed becomes what is kept. */
export function settleText(session: Session, message: AssistantMessage): void {
  for (const part of message.content) {
    if (part.type === 'text') part.text = session.live.text[partKey(message.id, part.id)] ?? part.text;
  }
}

function readArguments({ part, json }: StreamedCall): void {
  part.state.status = 'running';
  try {
    const input: unknown = json.trim() ? JSON.parse(json) : {};
    if (isRecord(input) && !Array.isArray(input)) {
      part.state.input = input;
      return;
    }
  } catch {
    // Told to the model below, which then writes them anew.
  }
  part.state.status = 'error';
  part.state.error = { message: `The arguments are no JSON object: ${json.slice(0, 500)}` };
}

/** For tools whose arguments the page shows while they are written. */
function tellArguments(host: CodeHost, session: Session, message: string, part: ToolPart, phase: string, delta = '') {
  const { name: toolName, id: callID } = part;
  const data: CanvasToolDelta = { toolName, callID, sessionID: session.id, assistantMessageID: message, phase, delta };
  host.emit('canvas.tool.delta', data);
}

/** A reply that failed for good keeps its words, but none of its unfinished calls. */
function failReply(session: Session, message: AssistantMessage, error: unknown): void {
  if (!(error instanceof ModelError)) return session.keepIfPossible({ cut: message.id });
  settleText(session, message);
  message.content = message.content.filter((part) => part.type === 'text' && part.text);
  if (error.message) message.content.push({ type: 'text', id: NOTICE_PART, text: error.message });
  message.error = error.failure;
  message.time.completed = Date.now();
  session.keepIfPossible({ message });
}

/** Runs the calls of one reply in order; neighbours that allow it run together. */
async function runCalls(turn: Turn, message: string, calls: ToolPart[], tools: Map<string, Tool>): Promise<void> {
  for (let first = 0; first < calls.length; ) {
    let end = first + 1;
    const together = (place: number) => tools.get(calls[place]?.name ?? '')?.together === true;
    if (together(first)) while (end < calls.length && together(end)) end++;
    await Promise.all(calls.slice(first, end).map((part) => runCall(turn, message, part, tools.get(part.name))));
    turn.signal.throwIfAborted();
    first = end;
  }
}

async function runCall(turn: Turn, message: string, part: ToolPart, tool: Tool | undefined): Promise<void> {
  const { host, session, signal } = turn;
  // A stopped turn has had its last word.
  const keep = (change: SessionChange) => {
    if (!signal.aborted) session.keep(change);
  };
  const key = partKey(message, part.id);
  if (part.state.status !== 'error') {
    const call: ToolCall = {
      host,
      session,
      message,
      part: part.id,
      checkpoints: turn.checkpoints,
      signal,
      allow: (request) =>
        askPermission(
          session,
          host.rules,
          { ...request, source: { type: 'tool', messageID: message, id: part.id } },
          signal,
        ),
      progress({ metadata, content }) {
        if (signal.aborted) return;
        session.live.updated = Date.now();
        if (metadata) session.live.progress[key] = { ...session.live.progress[key], ...metadata };
        if (content !== undefined) part.state.content = withoutKey(content, host.models.key);
        session.show({}, [message]);
      },
    };
    try {
      const { changed, ...result } = await perform(part, tool, call);
      const safe = withoutSecrets(result, host.models.key);
      keep({ tool: { message, part: part.id, state: { status: 'completed', ...safe }, changed } });
    } catch (error) {
      signal.throwIfAborted();
      const said = error instanceof Error ? error.message : String(error);
      const text = error instanceof ToolError ? said : `The tool failed: ${said}`;
      const state = { status: 'error', error: { message: withoutKey(text, host.models.key) }, content: undefined };
      keep({ tool: { message, part: part.id, state } });
    }
  }
  if (tool?.followed) tellArguments(host, session, message, part, 'settled');
  delete session.live.progress[key];
}

async function perform(part: ToolPart, tool: Tool | undefined, call: ToolCall): Promise<ToolResult> {
  const played = playedResults.get(part);
  if (played) {
    if (played.permission) await call.allow(played.permission);
    if (played.metadata) call.progress({ metadata: played.metadata });
    await wait(played.after ?? 0, undefined, { signal: call.signal });
    if (played.error) throw new ToolError(played.error);
    return { content: played.content ?? '', metadata: played.metadata };
  }
  if (!tool) throw new ToolError(`There is no tool “${part.name}” at the moment.`);
  return tool.run(part.state.input, call);
}

function withoutSecrets<T>(value: T, key: string | undefined): T {
  if (!key) return value;
  const text = JSON.stringify(value);
  const safe = withoutKey(text, key);
  return safe === text ? value : JSON.parse(safe);
}
