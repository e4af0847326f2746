import type { SubagentSummary } from '@varnok/desktop/shared/session-records';
import { code, failure } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { useEffect, useState } from 'react';
import { isSummaryBusy, type SubagentAnimal, subagentActivityLabel } from '../records/subagents';
import { SubagentAvatar } from '../thread/steps/subagent-avatar';
import { durationText } from '../turns/turn-texts';

export interface FloatingAgent {
  child: SubagentSummary;
  animal: SubagentAnimal | undefined;
  /** How the step that started it ended. */
  outcome?: string;
  title?: string;
}

/** Works, and waits for nobody. */
export function isActiveSubagent(child: SubagentSummary): boolean {
  return isSummaryBusy(child) && !child.waiting;
}

interface AgentListProps {
  directory: string;
  session: string;
  agents: readonly FloatingAgent[];
  /** Seen now; only then the times go on. */
  isOpen: boolean;
  open: (child: string) => void;
}

/** The subagents of a turn, each with what it does, for how long, and a button that stops it. */
export function AgentList({ directory, session, agents, isOpen, open }: AgentListProps) {
  const [now, setNow] = useState(Date.now);
  /** By subagent: the start of the work that is being stopped. */
  const [stopping, setStopping] = useState<ReadonlyMap<string, number>>(new Map());
  const [error, setError] = useState('');

  const someBusy = agents.some(({ child }) => isSummaryBusy(child));
  useEffect(() => {
    if (!isOpen) return;
    const tick = () => setNow(Date.now());
    const first = requestAnimationFrame(tick);
    const timer = someBusy ? setInterval(tick, 1000) : undefined;
    return () => {
      cancelAnimationFrame(first);
      clearInterval(timer);
    };
  }, [isOpen, someBusy]);

  const stop = async ({ id, time: { busy } }: SubagentSummary) => {
    if (busy === undefined || stopping.get(id) === busy) return;
    setStopping((last) => new Map(last).set(id, busy));
    setError('');
    try {
      await code.call('session.childStop', { directory, session, child: id });
    } catch (problem) {
      setStopping((last) => new Map([...last].filter(([child]) => child !== id)));
      setError(failure(problem));
    }
  };

  return (
    <div className="activity-rows">
      {agents.map(({ child, animal, outcome, title }) => {
        const name = child.title.trim() || title || 'Subagent';
        const label = subagentActivityLabel(child, now);
        const status = isSummaryBusy(child) || child.outcome ? label : (outcome ?? label);
        const duration = agentDuration(child, now);
        const isStopping = child.time.busy !== undefined && stopping.get(child.id) === child.time.busy;
        return (
          <div key={child.id} className="activity-agent">
            <button
              type="button"
              className="row"
              aria-label={[name, status, duration].filter(Boolean).join(', ')}
              data-tooltip={status}
              onClick={() => open(child.id)}
            >
              <SubagentAvatar animal={animal} active={isActiveSubagent(child)} />
              <span className="cut">{name}</span>
              <small>{status}</small>
              <span className="end">{duration}</span>
            </button>
            {isActiveSubagent(child) && (
              <button
                type="button"
                className="icon-button"
                aria-label={`Stop ${name}`}
                data-tooltip={isStopping ? 'Stopping…' : 'Stop subagent'}
                disabled={isStopping}
                onClick={(event) => {
                  // A disabled button would drop the focus out of the list.
                  const row = event.currentTarget.previousElementSibling;
                  if (row instanceof HTMLElement) row.focus();
                  void stop(child);
                }}
              >
                <Icon name="square-filled" size={14} />
              </button>
            )}
          </div>
        );
      })}
      {error && (
        <p className="activity-error" role="alert">
          {error}
        </p>
      )}
    </div>
  );
}

/** How long it has worked, or did work. */
export function agentDuration(child: SubagentSummary, now: number): string | undefined {
  const { busy, created, idle } = child.time;
  const start = busy ?? created;
  const end = isSummaryBusy(child) ? now : idle;
  if (start === undefined || end === undefined) return undefined;
  return durationText(1000 * Math.max(0, Math.floor((end - start) / 1000)));
}
