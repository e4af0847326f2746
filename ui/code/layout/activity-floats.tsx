import type { DiffFile } from '@varnok/desktop/shared/code-records';
import type { SubagentSummary } from '@varnok/desktop/shared/session-records';
import { code, failure } from '@varnok/shell/bridge';
import { FileIcon } from '@varnok/shell/files/file-icon';
import { baseName } from '@varnok/shell/files/file-paths';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { LineCounts } from '@varnok/shell/kit/line-counts';
import { useOutsidePress } from '@varnok/shell/lib/use-outside-press';
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { isSummaryBusy, type SubagentAnimal, subagentActivityLabel } from '../records/subagents';
import { counted } from '../steps/step-texts';
import { SubagentAvatar } from '../thread/steps/subagent-avatar';
import { lineTotals } from '../turns/diff-lines';
import type { PlanItem } from '../turns/plan-and-context';
import { durationText } from '../turns/turn-texts';
import { useClosingByEscape } from '../workspace/closing-keys';
import '../composer/floats.css';
import './activity-floats.css';

export interface FloatingAgent {
  child: SubagentSummary;
  animal: SubagentAnimal | undefined;
  /** How the step that started it ended. */
  outcome?: string;
  title?: string;
}

interface ActivityFloatsProps {
  directory: string;
  session: string;
  plan: readonly PlanItem[];
  changes: readonly DiffFile[];
  agents: readonly FloatingAgent[];
  /** Of one file, or all of them. */
  openChanges: (file?: string) => void;
  openAgent: (child: string) => void;
}

type Section = 'plan' | 'files' | 'agents';

const ACTIVITY_TITLES: Record<Section, string> = {
  plan: 'Progress',
  files: 'Changes in this turn',
  agents: 'Subagents',
};

/** What a working session does, above the composer: its plan, its changes, its subagents. */
export function ActivityFloats(props: ActivityFloatsProps) {
  const { plan, changes, agents, openChanges } = props;
  const [selected, setSelected] = useState<Section>();
  const [open, setOpen] = useState(false);
  const floats = useRef<HTMLDivElement>(null);
  const heading = useRef<HTMLHeadingElement>(null);

  const triggers: { section: Section; label: string; content: ReactNode }[] = [
    ...(plan.length > 0 ? [{ section: 'plan' as const, ...planTrigger(plan) }] : []),
    ...(changes.length > 0 ? [{ section: 'files' as const, ...filesTrigger(changes) }] : []),
    ...(agents.length > 0 ? [{ section: 'agents' as const, ...agentsTrigger(agents) }] : []),
  ];
  const shown = triggers.find(({ section }) => section === selected)?.section;
  const isOpen = open && shown !== undefined;

  usePopoverPlace(floats, shown, isOpen);
  useEffect(() => {
    if (isOpen) heading.current?.focus({ preventScroll: true });
  }, [isOpen, shown]);
  useOutsidePress(floats, isOpen, () => setOpen(false));
  useClosingByEscape(isOpen, () => setOpen(false));

  if (triggers.length === 0) return null;

  const closeToTrigger = () => {
    setOpen(false);
    floats.current?.querySelector<HTMLElement>(`[data-section="${selected}"]`)?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !isOpen) return;
    event.preventDefault();
    event.stopPropagation();
    closeToTrigger();
  };
  const leaveFor = (action: () => void) => {
    setOpen(false);
    action();
  };

  return (
    <div className="activity-floats" ref={floats} onKeyDown={onKeyDown}>
      {triggers.map(({ section, label, content }) => (
        <button
          key={section}
          type="button"
          className="chip float"
          data-section={section}
          data-tooltip={ACTIVITY_TITLES[section]}
          aria-label={label}
          aria-expanded={isOpen && shown === section}
          onClick={() => {
            setSelected(section);
            setOpen(!(isOpen && shown === section));
          }}
        >
          {content}
        </button>
      ))}
      {shown && (
        <section className="popover float-popover" aria-label={ACTIVITY_TITLES[shown]} hidden={!isOpen} inert={!isOpen}>
          <header>
            <h3 ref={heading} tabIndex={-1}>
              {ACTIVITY_TITLES[shown]}
            </h3>
            <button
              type="button"
              className="icon-button"
              aria-label="Close activity details"
              data-tooltip="Close"
              onClick={closeToTrigger}
            >
              <Icon name="x" />
            </button>
          </header>
          {shown === 'plan' && <PlanList plan={plan} />}
          {shown === 'files' && <ChangedFiles changes={changes} open={(file) => leaveFor(() => openChanges(file))} />}
          {shown === 'agents' && <AgentList {...props} isOpen={isOpen} leaveFor={leaveFor} />}
        </section>
      )}
    </div>
  );
}

/** Lines the pop-up's right edge up with its trigger's and keeps it inside the window. */
function usePopoverPlace(floats: RefObject<HTMLDivElement | null>, shown: Section | undefined, isOpen: boolean) {
  useLayoutEffect(() => {
    const root = floats.current;
    const popover = root?.querySelector<HTMLElement>('.float-popover');
    const trigger = root?.querySelector<HTMLElement>(`[data-section="${shown}"]`);
    if (!isOpen || !root || !popover || !trigger) return;
    const place = () => {
      const { left } = root.getBoundingClientRect();
      const offset = trigger.getBoundingClientRect().right - left - popover.offsetWidth;
      // The row may be narrower than the pop-up, but the composer below it never is.
      root.style.setProperty('--activity-left', `${Math.max(offset, Math.min(0, 8 - left))}px`);
    };
    place();
    const resized = new ResizeObserver(place);
    for (const element of [root, popover, trigger, root.parentElement]) if (element) resized.observe(element);
    window.addEventListener('resize', place);
    return () => {
      resized.disconnect();
      window.removeEventListener('resize', place);
    };
  }, [floats, shown, isOpen]);
}

function planTrigger(plan: readonly PlanItem[]) {
  const done = plan.filter(({ status }) => status === 'completed').length;
  return {
    label: `Progress, ${done} of ${plan.length} complete`,
    content: (
      <>
        <Icon name="list-todo" size={14} />
        <span className="ticks">
          {plan.map(({ status }, at) => (
            <i key={at} data-status={status} />
          ))}
        </span>
        <span className="number">
          {done}/{plan.length}
        </span>
      </>
    ),
  };
}

function filesTrigger(changes: readonly DiffFile[]) {
  const { additions, deletions } = lineTotals(changes);
  const files = counted(changes.length, 'file');
  return {
    label: `${files} changed, ${additions} additions, ${deletions} deletions`,
    content: (
      <>
        <Icon name="file-diff" size={14} />
        {files} <LineCounts a={additions} d={deletions} />
      </>
    ),
  };
}

function agentsTrigger(agents: readonly FloatingAgent[]) {
  const active = agents.filter(({ child }) => isActiveSubagent(child)).length;
  return {
    label: `Subagents, ${agents.length} total, ${active} active`,
    content: agents.map(({ child, animal }) => (
      <SubagentAvatar key={child.id} animal={animal} active={isActiveSubagent(child)} />
    )),
  };
}

/** Works, and waits for nobody. */
function isActiveSubagent(child: SubagentSummary): boolean {
  return isSummaryBusy(child) && !child.waiting;
}

const PLAN_MARKS: ReadonlyMap<string, { icon: IconName; text: string }> = new Map([
  ['completed', { icon: 'check', text: 'Done' }],
  ['in_progress', { icon: 'arrow-right', text: 'In progress' }],
  ['cancelled', { icon: 'x', text: 'Cancelled' }],
]);

function PlanList({ plan }: { plan: readonly PlanItem[] }) {
  return (
    <ol className="activity-plan">
      {plan.map(({ content, status }, at) => {
        const mark = PLAN_MARKS.get(status);
        return (
          <li key={at} data-status={status}>
            {mark ? <Icon name={mark.icon} size={14} /> : <i />}
            <span>{content}</span>
            {mark && <span className="unseen">{mark.text}</span>}
          </li>
        );
      })}
    </ol>
  );
}

function ChangedFiles({ changes, open }: { changes: readonly DiffFile[]; open: (file?: string) => void }) {
  return (
    <div className="activity-rows">
      {changes.map(({ file, additions, deletions }) => (
        <button
          key={file}
          type="button"
          className="row"
          data-tooltip={file}
          data-tooltip-overflow=""
          onClick={() => open(file)}
        >
          <FileIcon name={baseName(file)} />
          <span className="cut" data-tooltip-label="">
            {baseName(file)}
          </span>
          <LineCounts a={additions} d={deletions} />
        </button>
      ))}
      <button type="button" className="row activity-all" onClick={() => open()}>
        View all changes
      </button>
    </div>
  );
}

type AgentListProps = ActivityFloatsProps & { isOpen: boolean; leaveFor: (action: () => void) => void };

function AgentList({ directory, session, agents, openAgent, isOpen, leaveFor }: AgentListProps) {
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
              onClick={() => leaveFor(() => openAgent(child.id))}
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
