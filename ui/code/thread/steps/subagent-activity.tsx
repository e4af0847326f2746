import type { SessionTimes, SubagentSummary } from '@varnok/desktop/shared/session-records';
import { Icon } from '@varnok/shell/kit/icon';
import { useEffect, useMemo, useState } from 'react';
import { QuestionForm } from '../../composer/forms/question-form';
import { PermissionCard } from '../../composer/permission-card';
import { useCodePoll } from '../../records/code-poll';
import { readSessionView } from '../../records/session-view';
import type { SubagentAnimal } from '../../records/subagents';
import { buildTurns } from '../../turns/build-turns';
import { askingSteps, isAskedCommand } from '../../turns/permission-prompt';
import { stepsOf, type Turn } from '../../turns/turn';
import { workDuration } from '../../turns/turn-texts';
import { MarkdownText } from '../markdown-text';
import { clockTime } from '../turn-actions';
import { TurnError } from '../turn-error';
import { ImageViewerScope } from './step-images';
import { Steps } from './step-rows';
import { SubagentAvatar } from './subagent-avatar';
import { type SubagentState, subagentState, useSubagentActions } from './subagent-state';
import './subagent-activity.css';

interface SubagentActivityProps {
  directory: string | undefined;
  /** The parent session; without one nothing can be asked. */
  session: string | undefined;
  child: string;
  summary?: SubagentSummary;
  /** How it ended, as the step that started it tells. */
  outcome?: string;
  animal?: SubagentAnimal;
  /** Inside the thread, not in a tab of its own. */
  inline?: boolean;
  enabled?: boolean;
}

/** The live view of one subagent's session. */
export function SubagentActivity(props: SubagentActivityProps) {
  const { directory, session, child, summary, outcome, animal, inline = false, enabled = true } = props;
  const [retries, setRetries] = useState(0);
  const options = { child, refresh: true, revision: String(retries), enabled };
  const answer = useCodePoll('session.childView', directory, session, options);
  const view = useMemo(() => readSessionView(answer?.value), [answer?.value]);
  const turns = useMemo(() => buildTurns(view, directory ?? ''), [view, directory]);
  const state = subagentState({
    directory,
    session,
    summary,
    view,
    turns,
    outcome,
    failed: answer?.error !== undefined,
  });
  const actions = useSubagentActions(directory, session, child);
  const { prompt, form } = state;
  const run = state.times?.busy;
  const stopping = state.busy && actions.stopped === run;
  const stop = () => actions.stop(run);

  return (
    <div className={inline ? 'subagent-activity inline' : 'subagent-activity'}>
      {inline && (
        <InlineStatus state={state} last={turns.at(-1)}>
          {state.busy && (
            <button type="button" className="button low quiet" disabled={stopping} onClick={stop}>
              {stopping ? 'Stopping…' : 'Stop subagent'}
            </button>
          )}
        </InlineStatus>
      )}
      {answer?.error && (
        <div className="alert failed" role="alert">
          <Icon name="circle-alert" />
          <p>{answer.error}</p>
          <button type="button" className="button low" onClick={() => setRetries(retries + 1)}>
            Retry
          </button>
        </div>
      )}
      {actions.error && (
        <div className="alert failed" role="alert">
          <Icon name="circle-alert" />
          <p>{actions.error}</p>
        </div>
      )}
      {prompt && (
        <PermissionCard key={prompt.id} prompt={prompt} isInThread decide={(how) => actions.decide(prompt.id, how)} />
      )}
      {form && directory && (
        <QuestionForm key={form.id} folder={directory} form={form} session={session} child={child} />
      )}
      {turns.map((turn) => (
        <SubagentTurn key={turn.id} turn={turn} directory={directory} asks={prompt && askingSteps(view)[0]} />
      ))}
      {!inline && (
        <footer className="subagent-pill">
          <SubagentAvatar animal={animal} active={state.busy && !summary?.waiting && !prompt && !form} />
          <span role="status">{state.status}</span>
          <Duration times={state.times} busy={state.busy} />
          {state.busy && (
            <button
              type="button"
              className="icon-button"
              aria-label={stopping ? 'Stopping subagent' : 'Stop subagent'}
              data-tooltip={stopping ? 'Stopping…' : 'Stop subagent'}
              disabled={stopping}
              onClick={stop}
            >
              <Icon name="square-filled" size={14} />
            </button>
          )}
        </footer>
      )}
    </div>
  );
}

function InlineStatus(props: { state: SubagentState; last: Turn | undefined; children: React.ReactNode }) {
  const { state, last, children } = props;
  const step = last && stepsOf(last.blocks).at(-1);
  const updated = state.times?.updated;
  return (
    <header className="subagent-status">
      <p>
        <span role="status">{state.status}</span>
        {updated !== undefined && <span>Last update · {clockTime().format(updated)}</span>}
        {step && !state.prompt && (
          <span className="cut">Latest action · {[step.verb, step.subject].filter(Boolean).join(' ')}</span>
        )}
      </p>
      {children}
    </header>
  );
}

function Duration({ times, busy }: { times: SessionTimes | undefined; busy: boolean }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!busy) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [busy]);
  const start = times?.busy ?? times?.created;
  const end = busy ? Math.max(now, start ?? 0) : times?.idle;
  return <span className="number">{workDuration(start, end)}</span>;
}

const SPAWNED = 'You are a subagent spawned by another session.\n';

interface SubagentTurnProps {
  turn: Turn;
  directory: string | undefined;
  /** Key of the step that the user is asked about. */
  asks: string | undefined;
}

function SubagentTurn({ turn, directory, asks }: SubagentTurnProps) {
  const images = useMemo(() => stepsOf(turn.blocks).flatMap((step) => step.images ?? []), [turn]);
  const task = turn.text.startsWith(SPAWNED) ? turn.text.slice(SPAWNED.length) : turn.text;
  return (
    <section className="subagent-turn">
      {task.trim() && <p className="subagent-task">{task.trim()}</p>}
      <ImageViewerScope images={images}>
        {turn.blocks.map((block) =>
          block.kind === 'steps' ? (
            <Steps
              key={block.id}
              steps={asks ? block.steps.filter((step) => !isAskedCommand(step, asks)) : block.steps}
            />
          ) : (
            <div key={block.id} className="markdown">
              <MarkdownText text={block.text} directory={directory} />
            </div>
          ),
        )}
      </ImageViewerScope>
      {turn.error && <TurnError issue={turn.error} />}
    </section>
  );
}
