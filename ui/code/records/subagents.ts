import type { SubagentSummary } from '@varnok/desktop/shared/session-records';

/** In the order in which they are given out. Each has a picture under /subagents. */
const SUBAGENT_ANIMALS = [
  'panda',
  'owl',
  'frog',
  'rabbit',
  'bear',
  'penguin',
  'parrot',
  'elephant',
  'duck',
  'zebra',
  'giraffe',
  'whale',
  'pig',
  'crocodile',
  'moose',
  'chick',
  'sloth',
  'snake',
  'cow',
  'gorilla',
  'narwhal',
  'chicken',
  'dog',
  'rhino',
  'monkey',
  'goat',
  'hippo',
  'walrus',
  'horse',
  'buffalo',
] as const;

export type SubagentAnimal = (typeof SUBAGENT_ANIMALS)[number];

/** Without news for longer than this, a running subagent may be stuck. */
const QUIET_AFTER = 45_000;

type Summary = Pick<SubagentSummary, 'time' | 'outcome' | 'waiting'>;

export function isSummaryBusy({ time }: Pick<SubagentSummary, 'time'>): boolean {
  return typeof time?.busy === 'number' && time.busy > (time.idle ?? 0);
}

export function subagentActivityLabel(summary: Summary | undefined, now = Date.now()): string {
  if (!summary) return 'Looking up activity';
  if (!isSummaryBusy(summary)) return outcomeWord(summary.outcome) ?? 'Idle';
  if (summary.waiting) return summary.waiting === 'approval' ? 'Waiting for approval' : 'Waiting for your answer';
  const { updated, busy = 0 } = summary.time;
  return now - (updated ?? busy) > QUIET_AFTER ? 'No recent activity' : 'Running';
}

export function outcomeWord(outcome: unknown): 'Stopped' | 'Completed' | 'Failed' | undefined {
  switch (outcome) {
    case 'interrupted':
    case 'cancelled':
      return 'Stopped';
    case 'completed':
    case 'succeeded':
      return 'Completed';
    case 'failed':
      return 'Failed';
    default:
      return undefined;
  }
}

/** Oldest first, so that earlier subagents keep their animals when new ones start. */
export function assignAnimals(summaries: readonly Pick<SubagentSummary, 'id'>[]): ReadonlyMap<string, SubagentAnimal> {
  return new Map(
    summaries.flatMap(({ id }, at) => {
      const animal = SUBAGENT_ANIMALS[at % SUBAGENT_ANIMALS.length];
      return animal ? [[id, animal] as const] : [];
    }),
  );
}
