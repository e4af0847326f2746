import type { SessionView } from '@varnok/desktop/shared/session-records';
import { cutText } from '@varnok/shell/lib/cut-text';
import type { ToolStep } from '../steps/tool-step';
import { stepsOf, type Turn, type TurnBlock } from './turn';

const MAX_SUBJECT = 200;

/** What the agent does now, in one line. The working indicator moves by how it begins. */
export function statusLine(
  view: SessionView | undefined,
  step: ToolStep | undefined,
  block: TurnBlock | undefined,
): string {
  if (view?.status === 'connecting') return 'Reconnecting…';
  if (view?.status === 'error') return 'Code connection interrupted…';
  if (view?.permissions.length) return 'Waiting for approval…';
  if (view?.forms.length) return 'Waiting for your answer…';
  if (view?.compacting) return 'Compacting context…';
  if (view?.retrying) return 'Retrying the model step…';
  if (step) return stepStatus(step);
  if (block?.kind === 'text' && view?.liveText[block.id]) return 'Writing a response…';
  const thinks = Object.values(view?.liveReasoning ?? {}).some(
    (text) => typeof text === 'string' && text.trim() !== '',
  );
  return thinks ? 'Thinking…' : 'Working…';
}

function stepStatus({ child, shape, subject, streaming, tool, verb }: ToolStep): string {
  if (child) return `Waiting for ${subject || 'subagent'}…`;
  if (streaming && (tool === 'shell' || tool === 'bash')) return 'Writing command…';
  // The command itself has a row above, which opens to its output.
  if (shape === 'shell') return `${verb}…`;
  return `${[verb, cutText(subject, MAX_SUBJECT)].filter(Boolean).join(' ')}…`;
}

/** The last step of a turn that still runs. */
export function runningStep({ blocks }: Pick<Turn, 'blocks'>): ToolStep | undefined {
  return stepsOf(blocks).findLast((step) => step.running);
}
