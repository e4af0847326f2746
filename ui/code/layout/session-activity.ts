import type { DiffFile } from '@varnok/desktop/shared/code-records';
import type { SubagentSummary } from '@varnok/desktop/shared/session-records';
import { useMemo, useRef } from 'react';
import { useSessionDiff, useSubagents } from '../records/code-queries';
import { assignAnimals, isSummaryBusy, type SubagentAnimal } from '../records/subagents';
import type { ToolStep } from '../steps/tool-step';
import { sameItems } from '../turns/agent-work';
import { stepsOf, type Turn } from '../turns/turn';
import type { OpenSession } from '../workspace/use-open-session';
import type { FloatingAgent } from './agent-list';

/** What thread, floats, Summary and side panel all show of the open session. */
export interface SessionActivity {
  /** Ids of the first and the newest message that can be reviewed and rewound to. */
  firstMessage: string | undefined;
  lastMessage: string | undefined;
  /** Changes whenever the session's changes may have. */
  revision: string;
  /** What changed since the newest message. */
  changes: { value: DiffFile[]; error?: string } | undefined;
  subagents: readonly SubagentSummary[];
  animals: ReadonlyMap<string, SubagentAnimal>;
  isWorking: boolean;
  /** Of the newest turn. */
  steps: readonly ToolStep[];
  /** How the subagents of the newest turn ended, by id. */
  outcomes: ReadonlyMap<string, string>;
  /** The floats tell of the turn that is worked on. */
  isLive: boolean;
  floatingAgents: readonly FloatingAgent[];
}

const isMessage = ({ id }: Turn) => id.startsWith('msg_');

export function useSessionActivity({ folder, live, turns, viewSession, pending }: OpenSession): SessionActivity {
  const working = live?.working ?? false;
  const lastTurn = turns.at(-1);
  const lastMessage = lastTurn && isMessage(lastTurn) ? lastTurn.id : undefined;
  const steps = useSameList(stepsOf(lastTurn?.blocks ?? []));
  const finished = steps.reduce((count, { running }) => count + (running ? 0 : 1), 0);
  const revision = JSON.stringify([working, finished, lastTurn?.edited, live?.view.session?.revert?.messageID]);
  const changes = useSessionDiff(folder, viewSession, lastMessage, undefined, revision);

  const summaries = useSubagents(folder, viewSession, working);
  const subagents = useMemo(() => sortedSubagents(summaries ?? []), [summaries]);
  const animals = useMemo(() => assignAnimals(subagents), [subagents]);
  const outcomes = useMemo(() => outcomesOf(steps), [steps]);
  const isLive = working && lastMessage !== undefined && (!pending || pending.id === lastMessage);
  const floatingAgents = useMemo(
    () => agentsOfTurn({ subagents, animals, steps, since: isLive ? lastTurn?.started : undefined, isLive }),
    [subagents, animals, steps, isLive, lastTurn?.started],
  );
  return {
    firstMessage: turns.find(isMessage)?.id,
    lastMessage,
    revision,
    changes,
    subagents,
    animals,
    isWorking: working,
    steps,
    outcomes,
    isLive,
    floatingAgents,
  };
}

/** The last list for as long as its items stay: an answer grows without changing the steps before it. */
function useSameList<T>(list: readonly T[]): readonly T[] {
  const last = useRef(list);
  if (!sameItems(last.current, list)) last.current = list;
  return last.current;
}

function outcomesOf(steps: readonly ToolStep[]): ReadonlyMap<string, string> {
  return new Map(steps.flatMap(({ child, childOutcome }) => (child && childOutcome ? [[child, childOutcome]] : [])));
}

/** In the order in which they were started, so that each keeps its animal. */
function sortedSubagents(summaries: readonly SubagentSummary[]): SubagentSummary[] {
  return summaries.toSorted(
    (a, b) => (a.time.created ?? 0) - (b.time.created ?? 0) || (a.id < b.id ? -1 : Number(a.id > b.id)),
  );
}

interface TurnFacts {
  subagents: readonly SubagentSummary[];
  animals: ReadonlyMap<string, SubagentAnimal>;
  steps: readonly ToolStep[];
  since: number | undefined;
  isLive: boolean;
}

/** Those that work, and while the turn lasts all that it started. */
function agentsOfTurn({ subagents, animals, steps, since, isLive }: TurnFacts): FloatingAgent[] {
  return subagents.flatMap((child) => {
    const step = steps.find((started) => started.child === child.id);
    const isOfTurn = step !== undefined || (since !== undefined && (child.time.created ?? 0) >= since);
    const animal = animals.get(child.id);
    if (!animal || !(isSummaryBusy(child) || (isLive && isOfTurn))) return [];
    return [{ child, animal, outcome: step?.childOutcome, title: step?.subject }];
  });
}
