import { readRecord } from '@varnok/common/json-record';
import type { ChatTool, ChatToolCall, ChatMessage as ModelMessage, Thoughts } from '@varnok/common/model-client';
import type { ModelError } from '@varnok/common/model-errors';
import type { ServerModels } from '@varnok/common/server-models';
import type { ChatMessage } from '@varnok/desktop/shared/service-records';
import { replyWithTools } from './reply-with-tools';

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
const NONE_LEFT = 'You have no tools any more, so nothing was done. Answer with what you know by now.';
const ONLY_CALLS = 'The model goes on calling tools and gives no answer. Try again, or choose another model.';
const IDLE: Activity = { state: 'responding', search_activity: undefined, file_activity: undefined };
/** Between two steps: what was said so far would else look like the whole answer. */
const GOES_ON: Activity = { ...IDLE, state: 'queued' };

/** Writes an answer with the help of tools. */
export async function writeAnswer(request: TextRequest, signal: AbortSignal): Promise<void> {
  const { models, model, effort, vision, tools, say, show } = request;
  const offered = tools.map(({ name, description, parameters }): ChatTool => {
    return { type: 'function', function: { name, description, parameters } };
  });
  const messages = [...request.messages];
  let isApart = false;
  let isCorrected = false;
  for (let round = 0; ; round++) {
    const calls: (ChatToolCall & { tool?: AnswerTool })[] = [];
    let text = '';
    let thoughts: Thoughts | undefined;
    let misread: ModelError | undefined;
    show(round > 0 ? GOES_ON : IDLE);
    const asked = { model, effort, vision, messages: [...messages], tools: round < MOST_ROUNDS ? offered : [] };
    for await (const piece of replyWithTools(models, asked, signal)) {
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
    if (round > MOST_ROUNDS) throw new Error(ONLY_CALLS);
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
      // Some models call tools that they weren't offered.
      const content = round < MOST_ROUNDS ? await runTool(call, signal) : NONE_LEFT;
      messages.push({ role: 'tool', tool_call_id: call.id, content });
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
