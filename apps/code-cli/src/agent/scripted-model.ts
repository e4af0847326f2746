import { readFile, stat } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import type { ChatRequest } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import { GUIDE } from '@varnok/desktop/shared/built-in-guide';
import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { Failure, SessionView } from '@varnok/desktop/shared/session-records';
import { guideStep } from './guide';
import type { ModelPiece, ModelSource, ModelTask, PlayedResult } from './models';

/*
 * The model without a server: the built-in guide (`guide.ts`), or a script.
 *
 * `VARNOK_MODEL_SCRIPT` names a JSON file with a `ModelScript`. Its tool calls are
 * real: they read, edit and run in the session's folder and ask for permission,
 * unless a call brings its own `result`, which is shown in place of running it (any
 * tool name will do then). A changed file counts from the next turn on.
 *
 *   {
 *     "turns": [
 *       { "steps": [
 *         { "reasoning": "Where is it?", "text": "I’ll look.",
 *           "calls": [{ "tool": "read", "input": { "path": "notes.txt" } },
 *                     { "tool": "websearch", "input": { "query": "tides" }, "result": { "content": "…", "after": 2000 } }] },
 *         { "calls": [{ "tool": "edit", "input": { "path": "notes.txt", "old": "a", "new": "b" } }] },
 *         { "text": "Done.", "usage": { "input": 1200, "output": 40 } } ] },
 *       { "asked": "break", "steps": [{ "text": "Half a", "failure": { "type": "provider.transport" } }] },
 *       { "for": "subagent", "steps": [{ "text": "Nothing found." }] },
 *       { "for": "side question", "steps": [{ "text": "[\"Why?\", \"How?\"]" }] }
 *     ]
 *   }
 *
 * Each request of the user takes the first unused entry of `turns` that fits it, and
 * each reply within it the next step; a resumed turn goes on where it was. A step
 * without calls ends the turn. When no entry is left, the guide answers.
 */

export interface ModelScript {
  /** What the model picker offers. */
  models?: ModelEntry[];
  turns: ScriptedTurn[];
}
export interface ScriptedTurn {
  /** "turn" unless given. */
  for?: ModelTask['kind'];
  /** Fits only requests that hold this text. */
  asked?: string;
  /** Stays for further requests. */
  again?: boolean;
  steps: ScriptedStep[];
}
export interface ScriptedStep {
  /** Milliseconds before the first word. */
  wait?: number;
  /** Shown as "Thinking…" for a moment. */
  reasoning?: string;
  text?: string;
  /** Milliseconds between words; 0 gives all at once. */
  pace?: number;
  calls?: { tool: string; input?: Record<string, unknown>; result?: PlayedResult }[];
  /** For the context meter. */
  usage?: { input?: number; output?: number; reasoning?: number; cached?: number };
  /** Why the reply ended; "stop" unless given. */
  finish?: string;
  /** The reply fails after its text. With `passing` the step is tried again, which takes the next step. */
  failure?: Failure & { passing?: boolean };
  /** State of the session's view while this step lasts. */
  status?: SessionView['status'];
}

const PACE_MS = 22;

export async function openScriptedModel(file: string | undefined): Promise<ModelSource> {
  let script: ModelScript = { turns: [] };
  let stamp = 0;
  const load = async () => {
    if (!file) return;
    const { mtimeMs } = await stat(file);
    if (mtimeMs === stamp) return;
    script = JSON.parse(await readFile(file, 'utf8'));
    stamp = mtimeMs;
  };
  await load().catch((error: Error) => {
    throw new Error(`The script in VARNOK_MODEL_SCRIPT can’t be read: ${error.message}`);
  });
  const playing = new Map<string, ScriptedStep[]>();

  const next = async (task: ModelTask, request: ChatRequest): Promise<ScriptedStep> => {
    // Side questions belong to no turn, so each has an entry of its own.
    const key = task.turn && `${task.kind} ${task.session} ${task.turn}`;
    const known = playing.get(key);
    if (key && known) return known.shift() ?? {};
    await load().catch(() => {});
    const fits = ({ for: kind = 'turn', asked }: ScriptedTurn) =>
      kind === task.kind && (asked === undefined || task.asked.includes(asked));
    const entry = script.turns.find(fits);
    if (!entry) return guideStep(task, request.messages);
    if (!entry.again) script.turns = script.turns.filter((each) => each !== entry);
    const [first = {}, ...rest] = entry.steps;
    playing.set(key, rest);
    return first;
  };

  return {
    list: async () => script.models ?? [GUIDE],
    onlyListed: true,
    async *reply(request, task, signal) {
      yield* play(await next(task, request), signal);
    },
  };
}

async function* play(step: ScriptedStep, signal: AbortSignal): AsyncGenerator<ModelPiece> {
  const { pace = PACE_MS, usage = {}, status, failure } = step;
  const rest = (ms: number) => (ms > 0 ? wait(ms, undefined, { signal }) : undefined);
  if (status) yield { type: 'status', status };
  await rest(step.wait ?? 0);
  if (step.reasoning) {
    yield { type: 'reasoning', text: step.reasoning };
    await rest(pace * 12);
  }
  for (const word of pace > 0 ? (step.text?.match(/\s*\S+\s*?/g) ?? []) : [step.text ?? '']) {
    if (word) yield { type: 'text', text: word };
    await rest(pace);
  }
  for (const [index, { tool, input = {}, result }] of (step.calls ?? []).entries()) {
    yield { type: 'call', index, name: tool, arguments: '' };
    const json = JSON.stringify(input);
    // In pieces, as a model writes it.
    for (let start = 0; start < json.length; start += 400) {
      yield { type: 'call', index, arguments: json.slice(start, start + 400) };
      await rest(pace);
    }
    if (result) yield { type: 'played', index, result };
  }
  if (status) yield { type: 'status', status: 'ready' };
  if (failure) {
    const { passing, ...record } = failure;
    throw new ModelError('', record, passing);
  }
  yield {
    type: 'end',
    finish: step.finish ?? 'stop',
    tokens: {
      input: usage.input ?? 0,
      output: usage.output ?? 0,
      reasoning: usage.reasoning ?? 0,
      cache: { read: usage.cached ?? 0, write: 0 },
    },
  };
}
