import type { DiffFile } from '@varnok/desktop/shared/code-records';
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
import { counted } from '../steps/step-texts';
import { SubagentAvatar } from '../thread/steps/subagent-avatar';
import { lineTotals } from '../turns/diff-lines';
import type { PlanItem } from '../turns/plan-and-context';
import { useClosingByEscape } from '../workspace/closing-keys';
import { AgentList, type FloatingAgent, isActiveSubagent } from './agent-list';
import '../composer/floats.css';
import './activity-floats.css';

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
          {shown === 'agents' && (
            <AgentList
              directory={props.directory}
              session={props.session}
              agents={agents}
              isOpen={isOpen}
              open={(child) => leaveFor(() => props.openAgent(child))}
            />
          )}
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
