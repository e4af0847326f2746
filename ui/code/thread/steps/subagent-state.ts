import type { SessionTimes, SessionView, SubagentSummary } from '@varnok/desktop/shared/session-records';
import { code, failure } from '@varnok/shell/bridge';
import { useState } from 'react';
import { type QuestionFormRecord, readAgentForm } from '../../composer/forms/agent-forms';
import type { PermissionDecision } from '../../composer/permission-card';
import { isSummaryBusy, outcomeWord, subagentActivityLabel } from '../../records/subagents';
import { type PermissionPrompt, permissionPrompt } from '../../turns/permission-prompt';
import type { Turn } from '../../turns/turn';

export interface SubagentState {
  /** In one line. */
  status: string;
  busy: boolean;
  times?: SessionTimes;
  prompt?: PermissionPrompt;
  form?: QuestionFormRecord;
}

interface SubagentFacts {
  directory: string | undefined;
  session: string | undefined;
  /** Newer than the view where both tell something. */
  summary: SubagentSummary | undefined;
  view: SessionView | undefined;
  turns: readonly Turn[];
  /** How it ended, as the step that started it tells. */
  outcome: string | undefined;
  failed: boolean;
}

export function subagentState(facts: SubagentFacts): SubagentState {
  const { directory, session, summary, view, turns, outcome, failed } = facts;
  const permissions = summary?.permissions ?? view?.permissions ?? [];
  const prompt = permissionPrompt({ permissions, messages: view?.messages ?? [] }, directory);
  const form = readAgentForm(summary?.forms?.[0] ?? view?.forms[0]);

  const record = summary ?? view?.session;
  const times = record?.time;
  const busy = times !== undefined && isSummaryBusy({ time: times });
  const activity = record
    ? subagentActivityLabel({ ...record, time: times ?? {} })
    : session
      ? 'Loading activity…'
      : 'Open the parent session to view this subagent.';

  const last = turns.at(-1);
  const ended =
    outcomeWord(record?.outcome) ??
    outcomeWord(last?.outcome) ??
    outcome ??
    (last?.error ? 'Failed' : last?.final ? 'Completed' : activity);
  const asks = prompt ? 'Waiting for approval' : form ? 'Waiting for your answer' : undefined;
  const status = failed ? 'Could not refresh activity' : (asks ?? (busy ? activity : ended));
  return { status, busy, times, prompt, form };
}

/** Answers and stops a subagent through its parent session. */
export function useSubagentActions(directory: string | undefined, session: string | undefined, child: string) {
  const [error, setError] = useState<string>();
  const [stopped, setStopped] = useState<number>();
  const ask = async (
    request: (subagent: { directory: string; session: string; child: string }) => Promise<unknown>,
  ) => {
    if (!directory || !session) return false;
    setError(undefined);
    try {
      await request({ directory, session, child });
      return true;
    } catch (reason) {
      setError(failure(reason));
      setStopped(undefined);
      return false;
    }
  };
  return {
    error,
    /** When the run began that was told to stop; the subagent may be given another task. */
    stopped,
    stop: (run: number | undefined) => {
      setStopped(run);
      void ask((subagent) => code.call('session.childStop', subagent));
    },
    /** Answers whether the decision arrived. */
    decide: (id: string, decision: PermissionDecision) =>
      ask((subagent) => code.call('session.reply', { ...subagent, id, decision })),
  };
}
