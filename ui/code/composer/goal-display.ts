import type { SessionGoal } from '@varnok/desktop/shared/code-records';
import { useState } from 'react';
import { useSessionGoal } from '../records/code-queries';

/** What the pill shows of a session's goal, which is absent while unknown and null when there is none. */
export interface GoalDisplay {
  session: string | undefined;
  latest: SessionGoal | null | undefined;
  shown: SessionGoal | undefined;
  /** It came while the session was open, so it is drawn as arriving. */
  enter: boolean;
  /** It was cleared and still fades out. */
  closing: boolean;
}

/** Answers the same record while nothing is new. */
export function nextGoalDisplay(
  last: GoalDisplay,
  session: string | undefined,
  latest: SessionGoal | null | undefined,
): GoalDisplay {
  const known = last.session === session ? last : undefined;
  // An answer that is missing says nothing about the goal.
  if (known && (latest === undefined || latest === known.latest)) return known;
  if (latest) {
    const enter = known?.shown && !known.closing ? known.enter : known?.latest === null;
    return { session, latest, shown: latest, enter, closing: false };
  }
  const shown = known?.shown;
  return { session, latest, shown, enter: false, closing: shown !== undefined };
}

/** Follows the goal of a session, which a step back or forward in its `history` may change at rest. */
export function useGoalDisplay(folder: string, session: string | undefined, working: boolean, history: string) {
  const [revision, setRevision] = useState(0);
  const latest = useSessionGoal(folder, session, working, `${revision} ${history}`);
  const [display, setDisplay] = useState<GoalDisplay>({
    session,
    latest: undefined,
    shown: undefined,
    enter: false,
    closing: false,
  });
  const current = nextGoalDisplay(display, session, latest);
  if (current !== display) setDisplay(current);
  return {
    goal: current.shown,
    enter: current.enter,
    closing: current.closing,
    canChange: !!latest,
    /** At once: it has just been changed. */
    readAgain: () => setRevision((last) => last + 1),
    settled: () => setDisplay((last) => (last.closing ? { ...last, shown: undefined, closing: false } : last)),
  };
}
