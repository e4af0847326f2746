import type { DiffFile, SessionGoal } from '@varnok/desktop/shared/code-records';
import type { SubagentSummary } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { code } from '@varnok/shell/bridge';
import { useEffect, useMemo, useRef, useState } from 'react';
import { type PollAnswer, useCodePoll } from './code-poll';
import { isSummaryBusy } from './subagents';

export interface FileMatch {
  /** Shown. */
  path: string;
  /** Opened. */
  uri: string;
  /** Deleted or moved; a text of the user's is left. */
  isGone?: boolean;
}

const TYPING_PAUSE = 120;

interface FileAnswer {
  /** What the matches fit; older than what is typed until the next answer. */
  query?: string;
  matches: readonly FileMatch[];
}

const NO_FILES: FileAnswer = { matches: [] };

/** When a list of files that stays in sight is read again. */
export interface ListNews {
  /** The list is in front; out of sight it keeps its last answer. */
  active?: boolean;
  /** A new text asks again. */
  revision?: string;
}

/** Files whose path fits a typed text; without a query nothing is asked. */
export function useFileAnswer(
  directory: string | undefined,
  query: string | undefined,
  { active = true, revision = '' }: ListNews = {},
): FileAnswer {
  const [answer, setAnswer] = useState(NO_FILES);
  const asked = useRef<string>(undefined);
  // oxlint-disable-next-line react/exhaustive-deps -- a new revision alone asks anew
  useEffect(() => {
    if (!active) return;
    if (query === undefined || !directory) {
      asked.current = undefined;
      setAnswer(query === undefined ? NO_FILES : { query, matches: [] });
      return;
    }
    let live = true;
    // Where nothing is typed there is no pause to wait for.
    const pause = query === '' ? 0 : TYPING_PAUSE;
    const timer = setTimeout(async () => {
      // While somebody types, the files may be those of the letter before.
      const fresh = asked.current === undefined || asked.current === query;
      asked.current = query;
      const found = await code.call('files.find', { directory, query, fresh }).catch(() => []);
      if (live) setAnswer({ query, matches: readFileMatches(found) });
    }, pause);
    return () => {
      live = false;
      clearTimeout(timer);
    };
  }, [directory, query, active, revision]);
  return answer;
}

function readFileMatches(value: unknown): FileMatch[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter(isPlainObject)
    .flatMap(({ path, uri }) => (typeof path === 'string' && typeof uri === 'string' ? [{ path, uri }] : []));
}

/**
 * What changed from one message on; a new revision text asks again while the last answer stays, and so does becoming
 * active.
 */
export function useSessionDiff(
  directory: string | undefined,
  session: string | undefined,
  from: string | undefined,
  to?: string,
  revision = '',
  active = true,
): { value: DiffFile[]; error?: string } | undefined {
  const enabled = active && from !== undefined;
  const answer = useCodePoll('session.diff', directory, session, { from, to, revision, enabled });
  return useMemo(
    () => (answer && from !== undefined ? { value: readDiffList(answer.value), error: answer.error } : undefined),
    [answer, from],
  );
}

/** Changed files; entries without a readable patch or counts are dropped. */
export function readDiffList(value: unknown): DiffFile[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isPlainObject).flatMap(({ file, patch, additions, deletions, status }): DiffFile[] => {
    if (typeof file !== 'string' || typeof patch !== 'string') return [];
    if (!Number.isSafeInteger(additions) || !Number.isSafeInteger(deletions)) return [];
    return [
      { file, patch, additions: Number(additions), deletions: Number(deletions), status: optionalString(status) },
    ];
  });
}

/**
 * Null when the session has no goal; absent until the host has answered. It is asked for
 * again while the session works or pursues one, and for each `revision`: otherwise nothing sets or changes it.
 */
export function useSessionGoal(
  directory: string | undefined,
  session: string | undefined,
  working: boolean,
  revision = '',
): SessionGoal | null | undefined {
  const [isPursued, setPursued] = useState(false);
  const answer = useCodePoll('session.goal', directory, session, { refresh: working || isPursued, revision });
  const goal = useMemo(() => readGoal(answer), [answer]);
  const isActive = goal?.status === 'active';
  useEffect(() => setPursued(isActive), [isActive]);
  return goal;
}

function readGoal(answer: PollAnswer | undefined): SessionGoal | null | undefined {
  const goal = answer?.value;
  if (!isPlainObject(goal)) return goal === null ? null : undefined;
  const { objective, status, reason } = goal;
  if (typeof objective !== 'string') return undefined;
  if (status !== 'active' && status !== 'paused' && status !== 'complete') return undefined;
  return { objective, status, reason: optionalString(reason) };
}

/** Subagents of a session, asked for again while one works or the caller says so. */
export function useSubagents(
  directory: string | undefined,
  session: string | undefined,
  refresh = false,
): SubagentSummary[] | undefined {
  const [busy, setBusy] = useState(false);
  const answer = useCodePoll('session.children', directory, session, { refresh: refresh || busy });
  const summaries = useMemo(() => readSubagents(answer), [answer]);
  const someBusy = summaries?.some(isSummaryBusy) ?? false;
  useEffect(() => setBusy(someBusy), [someBusy]);
  return summaries;
}

function readSubagents(answer: PollAnswer | undefined): SubagentSummary[] | undefined {
  if (!Array.isArray(answer?.value)) return undefined;
  return answer.value
    .filter(isSubagentSummary)
    .map((child) => ({ ...child, title: optionalString(child.title) ?? '' }));
}

function isSubagentSummary(value: unknown): value is SubagentSummary {
  return isPlainObject(value) && typeof value.id === 'string' && isPlainObject(value.time);
}
