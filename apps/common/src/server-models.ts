import type { ModelEntry, ModelProfile } from '@varnok/desktop/shared/code-records';
import { recordOf } from './json-record';
import { type ChatPiece, type ChatRequest, listServerModels, type ModelServer, streamChat } from './model-client';
import { wholeReplies, withSight } from './whole-reply';

export type Reply = (request: ChatRequest, signal: AbortSignal) => AsyncIterable<ChatPiece>;

/** The models that one server offers. */
export interface ServerModels {
  /** Of the server's answers, hardly older than a minute. */
  list: () => Promise<ModelEntry[]>;
  reply: Reply;
}

/** Efforts from least to most. */
const EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];
const PROFILE_EFFORTS: Record<ModelProfile, string> = { savings: 'low', balanced: 'medium', power: 'high' };

/** The level nearest to what the priority asks for. */
export function autoEffort(entry: ModelEntry | undefined, profile: ModelProfile): string | undefined {
  // Most servers don't tell the levels; the client leaves out what one refuses.
  if (!entry?.efforts) return profile === 'balanced' ? undefined : PROFILE_EFFORTS[profile];
  const wanted = EFFORTS.indexOf(PROFILE_EFFORTS[profile]);
  const levels = entry.efforts.filter((effort) => EFFORTS.includes(effort));
  const distance = (effort: string) => Math.abs(EFFORTS.indexOf(effort) - wanted);
  return levels.sort((a, b) => distance(a) - distance(b))[0];
}

const LIST_AGE_MS = 60_000;
/** After a rest the server may have other models by now. */
const OLD_LIST_MS = 120_000;
/** A server without a list may only be starting. */
const NO_LIST_AGE_MS = 10_000;
const LIST_WAIT_MS = 3000;

/** Models of the server the user has set. */
export function serverModels(server: ModelServer): ServerModels {
  let known: ModelEntry[] | undefined;
  // Not by the clock: somebody may set it back.
  let asked = Number.NEGATIVE_INFINITY;
  let told = Number.NEGATIVE_INFINITY;
  let loading: Promise<ModelEntry[]> | undefined;
  const sightless = new Set<string>();
  const load = async () => {
    asked = performance.now();
    try {
      const rows = await listServerModels(server, AbortSignal.timeout(LIST_WAIT_MS));
      known = rows.flatMap(readEntry);
      told = performance.now();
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
      const isRecent = performance.now() - told < OLD_LIST_MS;
      const entries = known?.length && isRecent ? known : ((await loading) ?? []);
      const { model } = server;
      const named = model && !entries.some(({ id }) => id === model) ? readEntry({ id: model }) : [];
      return [...named, ...entries].map((entry) => (sightless.has(entry.id) ? { ...entry, vision: false } : entry));
    },
    reply: wholeReplies(withSight((request, signal) => streamChat(server, request, signal), sightless)),
  };
}

/** Servers agree on `id` only; what they leave out counts as able. */
export function readEntry(row: Record<string, unknown>): ModelEntry[] {
  const { id, supported_parameters: parameters } = row;
  if (typeof id !== 'string' || !id || /embed|whisper|tts|rerank/i.test(id) || !writes(row)) return [];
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

function outputsOf(row: Record<string, unknown>): unknown[] | undefined {
  const outputs = recordOf(row.architecture)?.output_modalities;
  return Array.isArray(outputs) ? outputs : undefined;
}
const isNamedForPictures = ({ id }: Record<string, unknown>) => /image|diffusion/i.test(String(id));

/** Some models only make pictures. */
const writes = (row: Record<string, unknown>) => outputsOf(row)?.includes('text') ?? !isNamedForPictures(row);
export const makesPictures = (row: Record<string, unknown>) =>
  outputsOf(row)?.includes('image') ?? isNamedForPictures(row);
