import { setTimeout as wait } from 'node:timers/promises';
import { readRecord } from '@varnok/common/json-record';
import type { ChatTool, ChatToolCall, ChatMessage as ModelMessage, Thoughts } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import type { ServerModels } from '@varnok/common/server-models';
import type { ChatMessage } from '@varnok/desktop/shared/service-records';

type ChatFunction = ChatTool['function'];

/** What the page shows of an answer at work. */
export type Activity = Partial<Pick<ChatMessage, 'state' | 'search_activity' | 'file_activity'>>;

/** Something a model can do while it answers. */
export interface AnswerTool extends ChatFunction {
  /** Shown meanwhile. */
  activity: Activity;
  /** Answers what the model reads; what it throws, the model reads too. */
  run(input: Record<string, unknown>, signal: AbortSignal): Promise<string>;
}

export interface TextRequest {
  models: ServerModels;
  model: string;
  effort?: string;
  vision: boolean;
  messages: readonly ModelMessage[];
  tools: readonly AnswerTool[];
  say: (text: string) => void;
  show: (activity: Activity) => void;
}

/** How often a model may use its tools before it has to answer with what it has. */
const MOST_ROUNDS = 8;
const IDLE: Activity = { state: 'responding', search_activity: undefined, file_activity: undefined };
/** Waits before a server that is busy, or only starting, is asked again. */
const RETRY_MS = [500, 2000];
const MAX_RETRY_MS = 10_000;

/**
 * Whether a server takes no tools at all, by what it says; some say so as if they were broken. Others couldn't
 * read a single call, and the model may write the next one right.
 */
const takesNoTools = ({ message, passing }: ModelError) =>
  !/\bpars(e|ing)\b|failed|called/i.test(message) && (!passing || /param|support/i.test(message));

/** Models whose server takes no tools. */
const toolless = new Set<string>();
export const takesTools = (model: string) => !toolless.has(model);

/** Writes an answer with the help of tools. */
export async function writeAnswer(request: TextRequest, signal: AbortSignal): Promise<void> {
  const { tools, say, show } = request;
  const messages = [...request.messages];
  let isApart = false;
  for (let round = 0; ; round++) {
    const calls: (ChatToolCall & { tool?: AnswerTool })[] = [];
    let text = '';
    let thoughts: Thoughts | undefined;
    show(IDLE);
    for await (const piece of reply({ ...request, messages }, round < MOST_ROUNDS ? tools : [], signal)) {
      signal.throwIfAborted();
      if (piece.type === 'text') {
        // What is said after a search is a paragraph of its own.
        say(isApart && !text ? `\n\n${piece.text.trimStart()}` : piece.text);
        text += piece.text;
      } else if (piece.type === 'call') {
        const call = (calls[piece.index] ??= {
          id: `call${String(round).padStart(2, '0')}${String(piece.index).padStart(3, '0')}`,
          type: 'function',
          function: { name: '', arguments: '' },
        });
        call.function.arguments += piece.arguments;
        if (piece.thoughts) call.thoughts = piece.thoughts;
        if (!piece.name || call.tool) continue;
        call.function.name = piece.name;
        call.tool = tools.find(({ name }) => name === piece.name);
        // A file is written as the call comes in, which may take long.
        if (call.tool) show({ ...IDLE, ...call.tool.activity });
      } else if (piece.type === 'end') thoughts = piece.thoughts;
    }
    isApart ||= text.trim() !== '';
    const made = calls.filter(Boolean);
    if (made.length === 0) return;
    messages.push({
      role: 'assistant',
      content: text || null,
      tool_calls: made.map(({ tool: _, ...call }) => call),
      thoughts,
    });
    for (const call of made) {
      if (call.tool) show({ ...IDLE, ...call.tool.activity });
      messages.push({ role: 'tool', tool_call_id: call.id, content: await runTool(call, signal) });
    }
  }
}

async function runTool(
  { tool, function: { name, arguments: json } }: ChatToolCall & { tool?: AnswerTool },
  signal: AbortSignal,
) {
  if (!tool) return `There is no tool “${name}”.`;
  try {
    return await tool.run(readRecord(json || '{}') ?? {}, signal);
  } catch (error) {
    signal.throwIfAborted();
    return `This failed: ${error instanceof Error ? error.message : String(error)}`;
  }
}

/** A reply, asked for again without tools where the server takes none. */
async function* reply(
  { models, model, effort, vision, messages }: TextRequest,
  tools: readonly AnswerTool[],
  signal: AbortSignal,
) {
  const offered = tools.map(({ name, description, parameters }): ChatTool => {
    return { type: 'function', function: { name, description, parameters } };
  });
  const asked = { model, effort, vision, messages: [...messages] };
  let isBegun = false;
  let takesNone = false;
  for (let [attempt, known] = [0, offered]; ; ) {
    try {
      for await (const piece of models.reply({ ...asked, tools: known }, signal)) {
        isBegun = true;
        yield piece;
      }
      if (takesNone) toolless.add(model);
      return;
    } catch (error) {
      if (isBegun || !(error instanceof ModelError)) throw error;
      const mindsTools = known.length > 0 && /\btools?\b|function.call|call a function/i.test(error.message);
      if (mindsTools && (attempt > 0 || takesNoTools(error))) {
        takesNone = takesNoTools(error);
        known = [];
        continue;
      }
      const pause = RETRY_MS[attempt++];
      if (!(error.passing || mindsTools) || !pause) throw error;
      await wait(Math.min(error.retryAfterMs ?? pause, MAX_RETRY_MS), undefined, { signal });
    }
  }
}
