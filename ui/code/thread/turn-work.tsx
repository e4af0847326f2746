import { SmallIcon } from '@varnok/shell/kit/icon';
import type { Following } from '@varnok/shell/thread/following';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { counted } from '../steps/step-texts';
import { stepsOf, type Turn, type TurnBlock } from '../turns/turn';
import { workDuration } from '../turns/turn-texts';

interface TurnWorkProps {
  turn: Turn;
  /** All blocks but the answer. */
  blocks: readonly TurnBlock[];
  /** All is in sight until there is an answer. */
  expanded: boolean;
  /** The thread follows new output; otherwise the user reads something. */
  following: Following;
  children: ReactNode;
}

/** The way to an answer. Once that is there, the way folds into one line. */
export function TurnWork({ turn, blocks, expanded, following, children }: TurnWorkProps) {
  const element = useRef<HTMLDetailsElement>(null);
  const agentOpen = useRef(false);
  const [wasExpanded, setWasExpanded] = useState(expanded);
  const [chosen, setChosen] = useState(false);
  if (wasExpanded !== expanded) {
    setWasExpanded(expanded);
    // What the user has opened or reads at this moment must not fold away.
    setChosen(!expanded && (agentOpen.current || (!following.current && isInSight(element.current))));
  }

  useEffect(() => {
    const details = element.current;
    // Toggles don't bubble, so those of subagents are caught on their way down.
    const record = () => {
      agentOpen.current = details?.querySelector('.subagent[open]') != null;
    };
    details?.addEventListener('toggle', record, true);
    return () => details?.removeEventListener('toggle', record, true);
  }, []);

  const isOpen = expanded || chosen;
  return (
    <details ref={element} className="steps turn-work" open={isOpen}>
      <summary
        className="steps-fold"
        hidden={expanded}
        onClick={(event) => {
          event.preventDefault();
          setChosen(!chosen);
        }}
      >
        {workHeading(turn, blocks)}
        <SmallIcon n="chevron-right" s={14} />
      </summary>
      {isOpen && children}
    </details>
  );
}

function isInSight(element: Element | null): boolean {
  const area = element?.closest('.thread')?.getBoundingClientRect();
  const own = element?.getBoundingClientRect();
  return area !== undefined && own !== undefined && own.bottom > area.top && own.top < area.bottom;
}

function workHeading({ started, finished }: Turn, blocks: readonly TurnBlock[]): string {
  const duration = workDuration(started, finished);
  if (duration) return `Worked for ${duration}`;
  const steps = stepsOf(blocks).length;
  return steps > 0 ? counted(steps, 'step') : 'Activity';
}
