import type { ChatPiece, ChatRequest, ModelServer } from '@varnok/common/model-client';
import { ModelError } from '@varnok/common/model-errors';
import { autoEffort, serverModels } from '@varnok/common/server-models';
import type { ModelChoice, ModelEntry } from '@varnok/desktop/shared/code-records';
import type { SessionView, ToolContent } from '@varnok/desktop/shared/session-records';
import type { PermissionRequest } from '../tools/tool';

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
  /** Nothing but what `list` names can answer; servers often know more models than they tell. */
  onlyListed?: boolean;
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

export function createModels(source: ModelSource, { key, preferred }: { key?: string; preferred?: string }): Models {
  return {
    key,
    list: source.list,
    reply: source.reply,
    async choose(choice) {
      const entries = await source.list();
      const usable = entries.filter((entry) => !entry.unavailable && entry.tools !== false);
      const isThere = choice.kind === 'manual' && (!source.onlyListed || entries.some(({ id }) => id === choice.id));
      const id = isThere ? choice.id : (preferred ?? usable[0]?.id);
      if (!id)
        throw new ModelError('No model is available. Set VARNOK_MODEL and start Varnok again.', {
          type: 'provider.invalid-request',
        });
      const entry = entries.find((each) => each.id === id);
      if (choice.kind === 'manual') return { id, entry, effort: isThere ? choice.effort : undefined };
      return { id, entry, effort: autoEffort(entry, choice.profile) };
    },
  };
}

/** Models of a server, which needs no word about the task. */
export function serverSource(server: ModelServer): ModelSource {
  const { list, reply } = serverModels(server);
  return { list, reply: (request, _, signal) => reply(request, signal) };
}
