import { resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { withoutKey } from '@varnok/common/model-errors';
import type { CanvasToolDelta } from '@varnok/desktop/shared/code-protocol';
import type { ToolPart } from '@varnok/desktop/shared/session-records';
import { messageOf } from '@varnok/desktop/shared/values';
import { behindLinks } from '../files/paths';
import type { CodeHost } from '../host/code-host';
import { noteWriter } from '../sessions/known-files';
import { partKey, type Session, type SessionChange } from '../sessions/session';
import { type Tool, type ToolCall, ToolError, type ToolResult } from '../tools/tool';
import type { Turn } from './agent-loop';
import type { PlayedResult } from './models';
import { toolsFor } from './offered-tools';
import { askPermission } from './permissions';

const playedResults = new WeakMap<ToolPart, PlayedResult>();
/** Gives a call its outcome beforehand. */
export const playResult = (part: ToolPart, result: PlayedResult) => playedResults.set(part, result);

/** Runs the calls of one reply in order; neighbours that allow it run together. Completes with those that failed. */
export async function runCalls(
  turn: Turn,
  message: string,
  calls: ToolPart[],
  tools: Map<string, Tool>,
): Promise<ToolPart[]> {
  const failed: ToolPart[] = [];
  for (let first = 0; first < calls.length; ) {
    let end = first + 1;
    const together = (place: number) => tools.get(calls[place]?.name ?? '')?.together === true;
    if (together(first)) while (end < calls.length && together(end)) end++;
    const run = calls.slice(first, end);
    const succeeded = await Promise.all(run.map((part) => runCall(turn, message, part, tools)));
    failed.push(...run.filter((_, index) => !succeeded[index]));
    turn.signal.throwIfAborted();
    first = end;
  }
  return failed;
}

async function runCall(turn: Turn, message: string, part: ToolPart, tools: Map<string, Tool>): Promise<boolean> {
  const { host, session, signal } = turn;
  const tool = tools.get(part.name);
  // A stopped turn has had its last word.
  const keep = (change: SessionChange) => {
    if (!signal.aborted) session.keep(change);
  };
  const enter = (status: 'queued' | 'running') => keep({ tool: { message, part: part.id, state: { status } } });
  const key = partKey(message, part.id);
  let succeeded = false;
  if (part.state.status !== 'error') {
    enter('running');
    const call: ToolCall = {
      host,
      session,
      message,
      part: part.id,
      checkpoints: turn.checkpoints,
      signal,
      allow(request, hasBegun) {
        const source = { type: 'tool', messageID: message, id: part.id };
        return askPermission(session, host.rules, { ...request, source }, signal, hasBegun ? undefined : enter);
      },
      progress({ metadata, content }) {
        // What a command left in the background may go on talking after its result is kept.
        if (signal.aborted || part.state.status !== 'running') return;
        session.live.updated = Date.now();
        if (metadata) session.live.progress[key] = { ...session.live.progress[key], ...metadata };
        if (content !== undefined) part.state.content = withoutKey(content, host.models.key);
        session.show({}, [message]);
      },
    };
    try {
      const { changed, refused, ...result } = await perform(part, tools, call);
      succeeded = !refused;
      // Another session doesn't delete unread what a command has made here.
      const root = await behindLinks(session.directory);
      for (const file of changed ?? []) noteWriter(resolve(root, file), session);
      const safe = withoutSecrets(result, host.models.key);
      keep({ tool: { message, part: part.id, state: { status: 'completed', ...safe }, changed } });
    } catch (error) {
      signal.throwIfAborted();
      const said = messageOf(error);
      const text = error instanceof ToolError ? said : `The tool failed: ${said}`;
      const state = { status: 'error', error: { message: withoutKey(text, host.models.key) }, content: undefined };
      keep({ tool: { message, part: part.id, state } });
    }
  }
  if (tool?.followed) tellArguments(host, session, message, part, 'settled');
  delete session.live.progress[key];
  return succeeded;
}

async function perform(part: ToolPart, tools: Map<string, Tool>, call: ToolCall): Promise<ToolResult> {
  const played = playedResults.get(part);
  if (played) {
    if (played.permission) await call.allow(played.permission);
    if (played.metadata) call.progress({ metadata: played.metadata });
    await wait(played.after ?? 0, undefined, { signal: call.signal });
    if (played.error) throw new ToolError(played.error);
    return { content: played.content ?? '', metadata: played.metadata };
  }
  const { name, state } = part;
  const isPlan = call.session.records.mode === 'plan';
  // The user may have chosen that since the model was told of its tools.
  const usable = isPlan ? (await toolsFor(call)).tools : tools;
  const tool = usable.get(name);
  if (!tool) {
    const why = isPlan ? 'The user wants a plan, and there is' : 'There is';
    throw new ToolError(`${why} no tool “${name}”. You have: ${[...usable.keys()].join(', ')}.`);
  }
  return tool.run(state.input, call);
}

function withoutSecrets<T>(value: T, key: string | undefined): T {
  if (!key) return value;
  const text = JSON.stringify(value);
  const safe = withoutKey(text, key);
  return safe === text ? value : JSON.parse(safe);
}

/** For tools whose arguments the page shows while they are written. */
export function tellArguments(
  host: CodeHost,
  session: Session,
  message: string,
  part: ToolPart,
  phase: string,
  delta = '',
) {
  const { name: toolName, id: callID } = part;
  const data: CanvasToolDelta = { toolName, callID, sessionID: session.id, assistantMessageID: message, phase, delta };
  host.emit('canvas.tool.delta', data);
}
