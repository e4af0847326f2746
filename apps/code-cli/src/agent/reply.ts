import { randomInt } from 'node:crypto';
import type { ChatRequest } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import { NOTICE_PART } from '@varnok/desktop/shared/message-texts';
import type { AssistantMessage, ToolPart, ToolState } from '@varnok/desktop/shared/session-records';
import { newMessageId, partKey, type Session } from '../sessions/session';
import { type Tool, ToolError } from '../tools/tool';
import type { Turn } from './agent-loop';
import { GO_ON, inPlaceOf, isBrokenText, type ReplyPiece } from './broken-reply';
import { readArguments } from './call-arguments';
import { keepThoughts, textOf } from './conversation';
import type { ChosenModel, ModelTask } from './models';
import { playResult, tellArguments } from './tool-calls';

/** The page parses streamed arguments anew with every piece, so they come in larger ones. */
const DELTA_MS = 40;
/** A long reply is kept now and then while it comes, ever more rarely: each time it is written whole. */
const KEEP_MS = 2000;

const halfOf = (half: AssistantMessage): AssistantMessage['content'] => [
  { type: 'text', id: 'txt_0', text: textOf(half) },
];

/** `half` is a text that broke off, whose place the reply takes. */
export const newReply = ({ id, effort }: ChosenModel, half?: AssistantMessage): AssistantMessage => ({
  type: 'assistant',
  id: half?.id ?? newMessageId(),
  model: { providerID: 'varnok', id, ...(effort ? { variant: effort } : {}) },
  content: half ? halfOf(half) : [],
  time: { created: Date.now() },
});

/** Some servers take no other form of id for a call. */
const CALL_ID = 9;
const LETTERS = 'abcdefghijklmnopqrstuvwxyz0123456789';
const newCallId = () => Array.from({ length: CALL_ID }, () => LETTERS[randomInt(LETTERS.length)]).join('');

interface StreamedCall {
  part: ToolPart;
  json: string;
  /** Arguments not yet told to the page, and when it last was. */
  untold: string;
  toldAt: number;
  /** Tells the rest when the model pauses. */
  timer?: NodeJS.Timeout;
}

/** Shows a reply while it comes, and keeps it when it is complete. */
export async function streamReply(
  { host, session, signal }: Turn,
  request: ChatRequest,
  message: AssistantMessage,
  tools: Map<string, Tool>,
  task: ModelTask,
): Promise<void> {
  const calls = new Map<number, StreamedCall>();
  const follow = (call: StreamedCall, phase: string) => {
    clearTimeout(call.timer);
    call.timer = undefined;
    if (!tools.get(call.part.name)?.followed) return;
    tellArguments(host, session, message.id, call.part, phase, call.untold);
    call.untold = '';
    call.toldAt = performance.now();
  };
  session.showMessage(message);
  const spoken = host.models.reply(request, task, signal);
  const half = textOf(message);
  const pieces: AsyncIterable<ReplyPiece> = half ? inPlaceOf(half, spoken, request.messages.at(-1) === GO_ON) : spoken;
  let isCutOff = false;
  let [keepAt, pause] = [performance.now() + KEEP_MS, KEEP_MS];
  try {
    for await (const piece of pieces) {
      signal.throwIfAborted();
      session.live.updated = Date.now();
      if (piece.type === 'text') {
        const last = piece.isAnew ? message.content[0] : message.content.at(-1);
        const part =
          last?.type === 'text' ? last : { type: 'text' as const, id: `txt_${message.content.length}`, text: '' };
        if (part !== last) message.content.push(part);
        const key = partKey(message.id, part.id);
        session.live.text[key] = piece.isAnew ? piece.text : (session.live.text[key] ?? part.text) + piece.text;
        // The page takes other words than it has from the message alone.
        if (piece.isAnew) part.text = piece.text;
        if (part === last && !piece.isAnew) session.show({});
        else session.showMessage(message);
        if (performance.now() > keepAt) {
          settleText(session, message);
          session.keep({ message });
          pause *= 1.5;
          keepAt = performance.now() + pause;
        }
      } else if (piece.type === 'reasoning') {
        // The page only shows that there are thoughts.
        const key = partKey(message.id, 'reasoning');
        if (!session.live.reasoning[key]?.trim()) session.show({ reasoning: { [key]: piece.text } });
      } else if (piece.type === 'call') {
        let call = calls.get(piece.index);
        if (!call) {
          const state: ToolState = { status: 'streaming', input: {} };
          const part: ToolPart = { type: 'tool', id: newCallId(), name: '', state };
          call = { part, json: '', untold: '', toldAt: 0 };
          calls.set(piece.index, call);
          message.content.push(part);
        }
        if (piece.name && !call.part.name) {
          // Some models put the name of their toolbox in front.
          const [, name] = /[.:](\w+)$/.exec(piece.name) ?? [];
          call.part.name = name && !tools.has(piece.name) && tools.has(name) ? name : piece.name;
          session.showMessage(message);
        }
        if (piece.thoughts) keepThoughts(call.part, piece.thoughts);
        call.json += piece.arguments;
        call.untold += piece.arguments;
        if (nameFile(call)) session.showMessage(message);
        if (performance.now() - call.toldAt > DELTA_MS) follow(call, 'streaming');
        else call.timer ??= setTimeout(follow, DELTA_MS, call, 'streaming');
      } else if (piece.type === 'played') {
        const call = calls.get(piece.index);
        if (call) playResult(call.part, piece.result);
      } else if (piece.type === 'status') session.show({ status: piece.status });
      else {
        isCutOff = piece.finish === 'length';
        // The page takes the text for the answer by this word alone.
        message.finish = calls.size > 0 ? 'tool_calls' : 'stop';
        message.tokens = piece.tokens;
        if (piece.thoughts) keepThoughts(message, piece.thoughts);
      }
    }
  } finally {
    for (const { timer } of calls.values()) clearTimeout(timer);
  }
  signal.throwIfAborted();
  settleText(session, message);
  message.content = message.content.filter((part) => part.type !== 'text' || part.text);
  for (const call of calls.values()) {
    follow(call, 'ended');
    const { part, json } = call;
    part.state.status = 'queued';
    try {
      part.state.input = readArguments(json, tools.get(part.name)?.parameters, isCutOff);
    } catch (error) {
      if (!(error instanceof ToolError)) throw error;
      part.state.status = 'error';
      part.state.error = { message: error.message };
    }
  }
  message.time.completed = Date.now();
  session.keep({ message });
}

/** A long text takes its time; the page names its file as soon as that is known. */
function nameFile({ part, json }: StreamedCall): boolean {
  if (part.state.input.path !== undefined || json.length > 1000) return false;
  const [, path] = /^\s*\{\s*"path"\s*:\s*"([^"\\]+)"/.exec(json) ?? [];
  if (path) part.state.input = { path };
  return path !== undefined;
}

/** What was streamed becomes what is kept. */
export function settleText(session: Session, message: AssistantMessage): void {
  for (const part of message.content) {
    if (part.type === 'text') part.text = session.live.text[partKey(message.id, part.id)] ?? part.text;
  }
}

/** Takes a reply back. A text that broke off stays until the next attempt has more. */
export function dropReply(session: Session, message: AssistantMessage, half?: AssistantMessage): void {
  settleText(session, message);
  const left = isBrokenText(message) ? message : half;
  session.keepIfPossible(left ? { message: left } : { cut: message.id });
}

/** A reply that failed for good keeps its words, or those of `half` a text before it, but none of its unfinished calls. */
export function failReply(session: Session, message: AssistantMessage, error: ModelError, half?: AssistantMessage) {
  settleText(session, message);
  if (message.content.some((part) => part.type === 'tool')) {
    if (half) message.content = halfOf(half);
    // It had said what it wanted to.
    else message.finish = 'tool_calls';
  }
  message.content = message.content.filter((part) => part.type === 'text' && part.text);
  if (error.message) message.content.push({ type: 'text', id: NOTICE_PART, text: error.message });
  message.error = error.failure;
  message.time.completed = Date.now();
  session.keepIfPossible({ message });
}
