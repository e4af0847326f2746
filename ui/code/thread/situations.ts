import type { Situation } from '@varnok/shell/activity/dot-motions';

/** By how the status text begins; the first that fits. */
const SITUATIONS: readonly [start: RegExp, situation: Situation][] = [
  [/^(?:Thinking|Planning)/, 'thinking'],
  [/^(?:Reading|Finding|Fetching|Loading skill)/, 'reading'],
  [/^Searching/, 'searching'],
  [/^(?:Editing|Applying|Writing (?!a response|command))/, 'editing'],
  [/^(?:Running|Writing command)/, 'running'],
  [/^Writing a response/, 'responding'],
  [/^(?:Waiting for (?:approval|your answer)|Asking)/, 'waiting'],
  [/^(?:Waiting for|Starting subagent)/, 'delegating'],
  [/^Compacting/, 'compacting'],
  [/^(?:Retrying|Reconnecting|Code connection)/, 'retrying'],
];

export function workingSituation(status: string): Situation {
  return SITUATIONS.find(([start]) => start.test(status))?.[1] ?? 'working';
}
