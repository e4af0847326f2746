import { recordOf } from '@varnok/common/json-record';
import {
  type ChatPiece,
  type ChatRequest,
  listServerModels,
  type ModelServer,
  streamChat,
} from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import type { ModelChoice, ModelEntry, ModelProfile } from '@varnok/desktop/shared/code-records';
import type { SessionView, ToolContent } from '@varnok/desktop/shared/session-records';
import type { PermissionRequest } from '../tools/tool';
import { wholeReplies, withSight } from './whole-reply';

/** What a reply is wanted for; only the built-in model looks at it. */
export interface ModelTask {
  kind: 'turn' | 'subagent' | 'side question' | 'compaction';
  /** The session's id and folder. */
  session: string;
  directory: string;
  /** The user message the reply belongs to, where it came from, and what it says. */
  turn: string;
  source?: string;
  asked: string;
  /** How many replies this turn has had. */
  step: number;
}

/** An outcome that a script gives a tool call in place of running it. */
export interface PlayedResult {
  /** How long the call takes. */
  after?: number;
  content?: string | ToolContent[];
  metadata?: Record<string, unknown>;
  error?: string;
  permission?: PermissionRequest;
}
export type ModelPiece =
  | ChatPiece
  | { type: 'played'; index: number; result: PlayedResult }
  | { type: 'status'; status: SessionView['status'] };

export interface ModelSource {
  /** Of a server's answers, hardly older than a minute. */
  list: () => Promise<ModelEntry[]>;
  reply: (request: ChatRequest, task: ModelTask, signal: AbortSignal) => AsyncIterable<ModelPiece>;
}

export interface ChosenModel {
  id: string;
  effort?: string;
  entry?: ModelEntry;
}
export interface Models extends ModelSource {
  /** The model that a choice means. */
  choose(choice: ModelChoice): Promise<ChosenModel>;
  /** To be kept out of whatever is shown or stored. */
  readonly key?: string;
}

/** Efforts from least to most. */
const EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];
const PROFILE_EFFORTS: Record<ModelProfile, string> = { savings: 'low', balanced: 'medium', power: 'high' };

export function createModels(source: ModelSource, { key, preferred }: { key?: string; preferred?: string }): Models {
  return {
    key,
    list: source.list,
    reply: source.reply,
    async choose(choice) {
      const entries = await source.list();
      const usable = entries.filter((entry) => !entry.unavailable && entry.tools !== false);
      const id = choice.kind === 'manual' ? choice.id : (preferred ?? usable[0]?.id);
      if (!id)
        throw new ModelError('No model is available. Set VARNOK_MODEL and start Varnok again.', {
          type: 'provider.invalid-request',
        });
      const entry = entries.find((each) => each.id === id);
      return { id, entry, effort: choice.kind === 'manual' ? choice.effort : autoEffort(entry, choice.profile) };
    },
  };
}

/** The level nearest to what the priority asks for. */
export function autoEffort(entry: ModelEntry | undefined, profile: ModelProfile): string | undefined {
  const wanted = EFFORTS.indexOf(PROFILE_EFFORTS[profile]);
  const levels = (entry?.efforts ?? []).filter((effort) => EFFORTS.includes(effort));
  const distance = (effort: string) => Math.abs(EFFORTS.indexOf(effort) - wanted);
  return levels.sort((a, b) => distance(a) - distance(b))[0];
}

const LIST_AGE_MS = 60_000;
/** A server without a list may only be starting. */
const NO_LIST_AGE_MS = 10_000;
const LIST_WAIT_MS = 3000;

/** Models of the server the user has set. */
export function serverModels(server: ModelServer): ModelSource {
  let known: ModelEntry[] | undefined;
  // Not by the clock: somebody may set it back.
  let asked = Number.NEGATIVE_INFINITY;
  let loading: Promise<ModelEntry[]> | undefined;
  const sightless = new Set<string>();
  const load = async () => {
    asked = performance.now();
    try {
      const rows = await listServerModels(server, AbortSignal.timeout(LIST_WAIT_MS));
      known = rows.flatMap(readEntry);
    } catch {
      // Many servers have no list; the model the user named works all the same.
      known ??= [];
    }
    return known;
  };
  return {
    async list() {
      if (performance.now() - asked > (known?.length ? LIST_AGE_MS : NO_LIST_AGE_MS)) loading = load();
      // An agent asks before every step and can't wait for a slow server each time.
      const entries = known?.length ? known : ((await loading) ?? []);
      const { model } = server;
      const named = model && !entries.some(({ id }) => id === model) ? readEntry({ id: model }) : [];
      return [...named, ...entries].map((entry) => (sightless.has(entry.id) ? { ...entry, vision: false } : entry));
    },
    reply: wholeReplies(withSight((request, _, signal) => streamChat(server, request, signal), sightless)),
  };
}

/** Servers agree on `id` only; what they leave out counts as able. */
export function readEntry(row: Record<string, unknown>): ModelEntry[] {
  const { id, supported_parameters: parameters } = row;
  if (typeof id !== 'string' || !id || /embed|whisper|tts|rerank/i.test(id)) return [];
  const sizes = ['context_length', 'context_window', 'max_model_len', 'max_context_length'].map((name) => row[name]);
  const context = sizes.find((size) => typeof size === 'number');
  const inputs = recordOf(row.architecture)?.input_modalities;
  const abilities = recordOf(row.capabilities) ?? {};
  const takes = (name: string) => Array.isArray(parameters) && parameters.includes(name);
  return [
    {
      id,
      name: typeof row.name === 'string' && row.name ? row.name : id,
      vision: Array.isArray(inputs) ? inputs.includes('image') : abilities.vision !== false,
      tools: Array.isArray(parameters) ? takes('tools') : abilities.function_calling !== false,
      ...(takes('reasoning') || takes('reasoning_effort') ? { efforts: ['low', 'medium', 'high'] } : {}),
      ...(typeof context === 'number' ? { context } : {}),
    },
  ];
}
