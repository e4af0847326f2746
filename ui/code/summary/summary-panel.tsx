import type { DiffFile, ModelEntry } from '@varnok/desktop/shared/code-records';
import type { SessionView } from '@varnok/desktop/shared/session-records';
import { Icon } from '@varnok/shell/kit/icon';
import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { skillsUsed } from '../records/messages';
import { counted } from '../steps/step-texts';
import { ProgressRing } from '../thread/steps/progress-ring';
import { contextUsage, planFromTodos } from '../turns/plan-and-context';
import type { Turn } from '../turns/turn';
import { completedCount, planHighlight, type SessionSource, sessionSources, sourceTitle } from './summary-data';
import { SummaryDetails, type SummaryFacts } from './summary-details';
import { CloseButton, SourceThumb, SUMMARY_SECTION_TITLES, type SummarySection } from './summary-parts';
import { useSurroundings } from './use-surroundings';
import './summary-panel.css';

interface SummaryPanelProps {
  /** Where the session works. */
  folder: string;
  /** Of the project: a worktree's folder has one that nobody chose. */
  name: string;
  view: SessionView | undefined;
  turns: readonly Turn[];
  models: readonly ModelEntry[];
  /** Of the latest turn. */
  changes: readonly DiffFile[];
  close: () => void;
  /** Shows one of the changed files. */
  openChanges: (file: string) => void;
  openSource: (source: SessionSource) => void;
  /** Slid aside, since it would cover the thread. */
  away?: boolean;
}

/** Where the session stands, at a glance; each part opens into more. */
export function SummaryPanel(props: SummaryPanelProps) {
  const { folder, name, view, turns, models, changes, close, openChanges, openSource, away = false } = props;
  const { branch, servers } = useSurroundings(folder, turns.length);
  const [section, setSection] = useState<SummarySection>();
  const [selected, setSelected] = useState<SessionSource>();
  const opener = useRef<string>(undefined);
  const panel = useRef<HTMLElement>(null);

  const plan = useMemo(() => planFromTodos(view), [view]);
  const context = useMemo(() => contextUsage(view, models), [view, models]);
  const skills = useMemo(() => skillsUsed(view), [view]);
  const sources = useMemo(() => sessionSources(turns), [turns]);
  const facts: SummaryFacts = { folder, branch, plan, context, skills, servers, sources, changes };

  const open = (next: SummarySection, source?: SessionSource) => {
    opener.current = source?.id ?? next;
    setSection(next);
    setSelected(source);
  };

  useLayoutEffect(() => {
    if (away || !panel.current) return;
    const inSection = section === 'sources' && !selected ? 'input' : '[data-back]';
    const target = section
      ? panel.current.querySelector<HTMLElement>(inSection)
      : [...panel.current.querySelectorAll<HTMLElement>('[data-opens]')].find(
          ({ dataset }) => dataset.opens === opener.current,
        );
    (target ?? panel.current).focus({ preventScroll: true });
  }, [section, selected, away]);

  return (
    <section
      ref={panel}
      className="sum-float popover"
      role="dialog"
      aria-label="Summary"
      inert={away}
      data-away={away ? '' : undefined}
      tabIndex={-1}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return;
        event.stopPropagation();
        close();
      }}
    >
      {section ? (
        <SummaryDetails
          section={section}
          selected={selected}
          facts={facts}
          back={() => (selected ? setSelected(undefined) : setSection(undefined))}
          select={setSelected}
          close={close}
          openChanges={openChanges}
          openSource={openSource}
        />
      ) : (
        <SummaryHome name={name} facts={facts} open={open} close={close} />
      )}
    </section>
  );
}

const SHOWN_SOURCES = 5;

interface SummaryHomeProps {
  name: string;
  facts: SummaryFacts;
  open: (section: SummarySection, source?: SessionSource) => void;
  close: () => void;
}

function SummaryHome({ name, facts, open, close }: SummaryHomeProps) {
  const { branch, plan, context, skills, servers, sources, changes } = facts;
  const done = completedCount(plan);
  const highlight = planHighlight(plan);
  const inUse = skills.length + servers.length;
  const rest = sources.length > SHOWN_SOURCES ? sources.length - SHOWN_SOURCES + 1 : 0;

  const chip = (section: SummarySection, icon: ReactNode, text: string) => (
    <button
      type="button"
      className="chip"
      aria-label={`${SUMMARY_SECTION_TITLES[section]}: ${text}`}
      data-opens={section}
      onClick={() => open(section)}
    >
      {icon}
      {text}
    </button>
  );

  return (
    <>
      <header>
        <button
          type="button"
          className="row"
          aria-label="Environment"
          aria-description={branch ? `${name}, ${branch}` : name}
          data-opens="environment"
          onClick={() => open('environment')}
        >
          <Icon name="folder" />
          <span>{name}</span>
          {branch && (
            <>
              <Icon name="git-branch" />
              <span className="cut">{branch}</span>
            </>
          )}
        </button>
        <CloseButton close={close} />
      </header>
      {highlight && (
        <button
          type="button"
          className="row summary-progress"
          aria-label={`Progress, ${done} of ${plan.length}. ${highlight.label}: ${highlight.item.content}`}
          data-opens="progress"
          onClick={() => open('progress')}
        >
          <span className="summary-dial">
            <ProgressRing percent={(done * 100) / plan.length} size={64} />
            <b>
              {done}/{plan.length}
            </b>
          </span>
          <span>
            <small>{highlight.label}</small>
            {highlight.item.content}
          </span>
        </button>
      )}
      {sources.length > 0 && (
        <div className="summary-sources" role="group" aria-label="Sources">
          {sources.slice(0, SHOWN_SOURCES).map((source, at) => {
            const isRest = rest > 0 && at === SHOWN_SOURCES - 1;
            return (
              <button
                key={source.id}
                type="button"
                className="summary-thumb"
                aria-label={isRest ? `View all ${sources.length} sources` : `Open ${sourceTitle(source)}`}
                data-opens={isRest ? 'sources' : source.id}
                onClick={() => (isRest ? open('sources') : open('sources', source))}
              >
                <SourceThumb source={source} />
                {isRest && <span>+{rest}</span>}
              </button>
            );
          })}
        </div>
      )}
      {(changes.length > 0 || inUse > 0 || context) && (
        <footer>
          {changes.length > 0 && chip('changes', <Icon name="file-diff" size={14} />, counted(changes.length, 'file'))}
          {inUse > 0 && chip('inUse', <Icon name="plug" size={14} />, String(inUse))}
          {context &&
            chip(
              'context',
              <ProgressRing percent={context.percent ?? 0} size={16} />,
              `${context.percent === undefined ? '' : `${context.percent}% `}context`,
            )}
        </footer>
      )}
    </>
  );
}
