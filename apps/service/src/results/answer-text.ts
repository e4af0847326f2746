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
/** Between two steps: what was said so far would else look like the whole answer. */
const GOES_ON: Activity = { ...IDLE, state: 'queued' };
/** Waits before a server that is busy, or only starting, is asked again. */
const RETRY_MS = [500, 2000];
const MAX_RETRY_MS = 10_000;

/** How servers speak of tools; some name only the member of the request that they don't know. */
const ABOUT_TOOLS = /\btools?\b|function.call|(call a|unavailable) function/i;
/** How they say that they take none at all. */
const TAKES_NONE =
  /(\bnot( \w+)?|n['’]t|\bun|\bno\b[^.]{0,60}) ?(support|enabl|permit)|unrecogni[sz]ed request|(param|choice) requires|cannot use tools/i;
/** They couldn't read a single call, which they may quote. The model may write the next one right. */
const MISREAD = /\b(pars(e|ing)|failed|tried|attempted)\b/i;

function mindsTools({ message, failure }: ModelError): 'all' | 'one' | undefined {
  const told = `${message} ${failure.response?.body ?? ''}`;
  if (!ABOUT_TOOLS.test(told) || failure.type === 'provider.context-overflow') return undefined;
  return TAKES_NONE.test(told) && !MISREAD.test(told) ? 'all' : 'one';
}

/** Models whose server takes no tools. */
const toolless = new Set<string>();
export const takesTools = (model: string) => !toolless.has(model);

/** Writes an answer with the help of tools. */
export async function writeAnswer(request: TextRequest, signal: AbortSignal): Promise<void> {
  const { tools, say, show } = request;
  const messages = [...request.messages];
  let isApart = false;
  let isCorrected = false;
  for (let round = 0; ; round++) {
    const calls: (ChatToolCall & { tool?: AnswerTool })[] = [];
    let text = '';
    let thoughts: Thoughts | undefined;
    let misread: ModelError | undefined;
    show(round > 0 ? GOES_ON : IDLE);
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
      else if (piece.type === 'misread') misread = piece.error;
    }
    isApart ||= text.trim() !== '';
    if (misread) {
      if (isCorrected) throw misread;
      isCorrected = true;
      if (text) messages.push({ role: 'assistant', content: text });
      messages.push({ role: 'user', content: 'Your tool call couldn’t be read, so nothing was done. Make it again.' });
      continue;
    }
    const made = calls.filter(Boolean);
    if (made.length === 0) return;
    messages.push({
      role: 'assistant',
      content: text || null,
      tool_calls: made.map(({ tool: _, function: { name, arguments: json }, ...call }) => ({
        ...call,
        // Many servers refuse the whole conversation for a call that they can't read.
        function: { name, arguments: readRecord(json) ? json : '{}' },
      })),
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
  const input = readRecord(json || '{}');
  if (!input) return 'The arguments are no valid JSON object, so nothing was done. Make the call again.';
  try {
    return await tool.run(input, signal);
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
  let isMisread = false;
  let isToolless = false;
  for (let [attempt, known] = [0, offered]; ; ) {
    try {
      for await (const piece of models.reply({ ...asked, tools: known }, signal)) {
        isBegun = true;
        yield piece;
      }
      if (isToolless) toolless.add(model);
      return;
    } catch (error) {
      if (!(error instanceof ModelError)) throw error;
      const minds = known.length > 0 ? mindsTools(error) : undefined;
      if (isBegun) {
        if (!minds) throw error;
        // What was said before the call stays.
        yield { type: 'misread' as const, error };
        return;
      }
      if (minds === 'all' || (minds && isMisread)) {
        isToolless = minds === 'all';
        known = [];
        continue;
      }
      isMisread ||= minds === 'one';
      const pause = RETRY_MS[attempt++];
      if (!(error.passing || minds) || !pause) throw error;
      await wait(Math.min(error.retryAfterMs ?? pause, MAX_RETRY_MS), undefined, { signal });
    }
  }
}
