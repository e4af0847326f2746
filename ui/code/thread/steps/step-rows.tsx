import { SmallIcon } from '@varnok/shell/kit/icon';
import { type ComponentType, memo, useContext, useMemo } from 'react';
import { AppMark } from '../../apps/app-mark';
import { summarizeStepGroup } from '../../steps/step-summary';
import type { ToolStep } from '../../steps/tool-step';
import { BranchContext } from './branch-context';
import { Disclosure } from './disclosure';
import { ImageViewerScope, OpenImageContext, StepThumbnails } from './step-images';
import { type StepPresentation, stepPresentation } from './step-presentation';
import './step-rows.css';

/** Runs of steps that fold together; subagents, where they can open, and failures of apps stand alone. */
function groupSteps(steps: readonly ToolStep[], branched: boolean): ToolStep[][] {
  const alone = ({ appError, child }: ToolStep) => appError !== undefined || (branched && child !== undefined);
  const groups: ToolStep[][] = [];
  for (const step of steps) {
    const group = groups.at(-1);
    if (!group?.[0] || alone(step) || alone(group[0])) groups.push([step]);
    else group.push(step);
  }
  return groups;
}

interface StepsProps {
  steps: readonly ToolStep[];
  /** Draws subagents, which then stand alone; without it they are steps like others. */
  Subagent?: ComponentType<{ step: ToolStep; child: string }>;
}

/** The agent's steps between two of its texts. */
export const Steps = memo(function Steps({ steps, Subagent }: StepsProps) {
  const viewer = useContext(OpenImageContext);
  const images = useMemo(() => steps.flatMap((step) => step.images ?? []), [steps]);
  const groups = groupSteps(steps, Subagent !== undefined).map((group) => {
    const [first] = group;
    if (!first) return null;
    return Subagent && first.child !== undefined ? (
      <Subagent key={first.id} step={first} child={first.child} />
    ) : (
      <StepGroup key={first.id} steps={group} />
    );
  });
  return viewer ? groups : <ImageViewerScope images={images}>{groups}</ImageViewerScope>;
});

/** Looking around folds into its sentence; what was changed or run stays in sight. */
const LOOKING = ['read', 'list', 'search', 'fetch', 'skill', 'websearch', 'todowrite'];

function StepGroup({ steps }: { steps: readonly ToolStep[] }) {
  const [only, ...more] = steps;
  if (only && more.length === 0) return <StepRow step={only} />;
  const onlyLooks = steps.every(({ shape, tool }) => LOOKING.includes(shape ?? tool));
  const sentence = summarizeStepGroup(steps);
  return (
    <Disclosure
      className="steps"
      summaryClass="steps-fold"
      opened={!onlyLooks}
      summary={
        <>
          <span className="cut" data-tooltip={sentence} data-tooltip-overflow="">
            {sentence}
          </span>
          <SmallIcon n="chevron-right" s={14} />
        </>
      }
    >
      {() => (
        <ol>
          {steps.map((step) => (
            <li key={step.id}>
              <StepRow step={step} />
            </li>
          ))}
        </ol>
      )}
    </Disclosure>
  );
}

const StepRow = memo(function StepRow({ step }: { step: ToolStep }) {
  if (step.app !== undefined && step.appError) return <AppWarning step={step} />;
  const row = stepPresentation(step);
  const className = step.failed ? 'step failed' : 'step';
  if (!row.detail) {
    return (
      <div className={className}>
        <StepRowContent row={row} stopped={step.stopped} />
      </div>
    );
  }
  return (
    <Disclosure
      className="step-box"
      summaryClass={className}
      opened={step.waits && step.shape === 'edit'}
      summary={<StepRowContent row={row} stopped={step.stopped} expandable />}
    >
      {() => (
        <div ref={row.failure ? showEnd : undefined} className="step-detail">
          {row.detail}
        </div>
      )}
    </Disclosure>
  );
});

/** Errors stand there. */
const showEnd = (detail: HTMLElement | null) => detail?.scrollTo(0, detail.scrollHeight);

interface StepRowContentProps {
  row: StepPresentation;
  stopped?: boolean;
  expandable?: boolean;
}

function StepRowContent({ row, stopped, expandable }: StepRowContentProps) {
  const { icon, verb, subject, tooltip, counts, failure, images } = row;
  return (
    <>
      {icon}
      <span className="cut" data-tooltip={tooltip} data-tooltip-overflow="">
        {verb}
        {subject && <> {typeof subject === 'string' ? <b>{subject}</b> : subject}</>}
      </span>
      {counts && (
        <span className="counts">
          <ins>+{counts.added}</ins>
          {counts.deleted > 0 && <del>−{counts.deleted}</del>}
        </span>
      )}
      {failure && <span className="counts failure">{failure}</span>}
      {stopped && <span className="counts">stopped</span>}
      {images.length > 0 && <StepThumbnails images={images} />}
      {expandable && <SmallIcon n="chevron-right" s={14} />}
    </>
  );
}

function AppWarning({ step }: { step: ToolStep }) {
  const reconnect = useContext(BranchContext)?.reconnectApp;
  const { app = '', appError, verb } = step;
  return (
    <div className="step warned">
      <span className="app-tile">
        <AppMark id={app} />
      </span>
      <span className="step-warning">{appErrorText(step.appName || app, appError, verb)}</span>
      {appError === 'expired' && reconnect && (
        <button type="button" className="button low" onClick={() => reconnect(app)}>
          Reconnect
        </button>
      )}
    </div>
  );
}

function appErrorText(app: string, error: ToolStep['appError'], verb: string): string {
  switch (error) {
    case 'expired':
      return `${app} access expired`;
    case 'unavailable':
      return `${app} isn’t available right now. Try again later.`;
    case 'account_changed':
      return `The connected account changed. Select ${app} again.`;
    case 'access_denied':
      return `The connected account doesn’t have access to this resource in ${app}.`;
    case 'action_unavailable':
      return `This action isn’t available in ${app}.`;
    case 'uncertain':
      return `${app} didn’t confirm this change. Check ${app} before trying again.`;
    default:
      return verb;
  }
}
