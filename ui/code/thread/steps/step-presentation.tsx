import { FileIcon } from '@varnok/shell/files/file-icon';
import { Icon, type IconName, SmallIcon } from '@varnok/shell/kit/icon';
import { CanvasMark, ComputerMark } from '@varnok/shell/kit/token-marks';
import { cutText } from '@varnok/shell/lib/cut-text';
import type { ReactNode } from 'react';
import { AppMark } from '../../apps/app-mark';
import { hostOf, type StepEdit, stepBaseName } from '../../steps/step-texts';
import type { StepImage, ToolStep } from '../../steps/tool-step';
import { TOOL_ICONS } from '../../steps/tool-vocabulary';
import { lineTotals } from '../../turns/diff-lines';
import { TraceDiff } from './diff-preview';
import { ShellCommand } from './shell-command';

/** What the row of a step shows. */
export interface StepPresentation {
  icon: ReactNode;
  verb: string;
  subject?: ReactNode;
  tooltip?: string;
  /** Lines of an edit. */
  counts?: { added: number; deleted: number };
  /** How a command ended that failed; its output is read from the end. */
  failure?: string;
  /** Unfolds. */
  detail?: ReactNode;
  images: readonly StepImage[];
}

const MAX_TOOLTIP = 300;

export function stepPresentation(step: ToolStep): StepPresentation {
  const plain: StepPresentation = {
    icon: stepIcon(step),
    verb: step.verb,
    subject: step.subject,
    tooltip: [step.verb, step.subject].filter(Boolean).join(' '),
    detail: step.detail && <pre>{step.detail}</pre>,
    images: step.images ?? [],
  };
  const shown = { ...plain, ...shapePresentation(step) };
  if (step.waits) shown.verb = step.verb;
  return { ...(step.failed ? failedPresentation(step, shown) : shown), tooltip: cutTooltip(shown.tooltip) };
}

function cutTooltip(text: string | undefined): string | undefined {
  return text && text.length > MAX_TOOLTIP ? `${cutText(text, MAX_TOOLTIP)}…` : text || undefined;
}

function failedPresentation(step: ToolStep, shown: StepPresentation): StepPresentation {
  return {
    ...shown,
    icon: <SmallIcon n="triangle-alert" />,
    verb: step.verb.startsWith('Could not') ? step.verb : shown.verb,
    detail: step.detail ? <pre>{step.detail}</pre> : shown.detail,
  };
}

function stepIcon({ app, tool }: ToolStep): ReactNode {
  if (app !== undefined) {
    return (
      <span className="app-tile">
        <AppMark id={app} />
      </span>
    );
  }
  if (tool === 'computer') return <ComputerMark />;
  if (tool === 'canvas') return <CanvasMark />;
  const name: IconName = TOOL_ICONS.get(tool) ?? 'list';
  return <SmallIcon n={name} />;
}

/** Words for the kinds of step that read better than their tool's name. */
function shapePresentation(step: ToolStep): Partial<StepPresentation> {
  const { shape, path, query, command, output, url } = step;
  const verb = (doing: string, done: string) => (isUndone(step) ? doing : done);
  switch (shape) {
    case 'read':
      if (path === undefined) return {};
      return {
        icon: <FileIcon name={stepBaseName(path)} />,
        verb: verb('Reading', 'Read'),
        subject: stepBaseName(path),
        tooltip: path,
        detail: command && <ShellCommand text={command} />,
      };
    case 'list':
      if (path === undefined) return {};
      return {
        icon: <SmallIcon n="folder" />,
        verb: verb('Listing', 'Listed'),
        subject: `${stepBaseName(path)}/`,
        tooltip: path,
        detail: undefined,
      };
    case 'search':
      return {
        icon: <SmallIcon n="search" />,
        verb: verb('Searching', 'Searched'),
        subject: within(query, path),
        tooltip: path ? `${query} in ${path}` : query,
      };
    case 'edit':
      return editPresentation(step);
    case 'shell':
      return {
        icon: <SmallIcon n="terminal" />,
        subject: within(<code>{command}</code>, path),
        failure: step.failure,
        tooltip: path ? `${command} in ${path}` : command,
        detail: (
          <>
            {path && <StepFile icon="folder" path={path} />}
            <ShellCommand text={command ?? ''} />
            {output && <pre>{output}</pre>}
          </>
        ),
      };
    case 'fetch':
      return {
        icon: <SmallIcon n="globe" />,
        verb: verb('Reading', 'Read'),
        subject: hostOf(url ?? ''),
        tooltip: url,
      };
    case 'skill':
      return { icon: <SmallIcon n="toolbox" />, verb: verb('Loading skill', 'Used skill') };
    default:
      // What the model is told of its plan says nothing to the user.
      return step.tool === 'todowrite' ? { detail: undefined } : {};
  }
}

function within(subject: ReactNode, path: string | undefined): ReactNode {
  if (!path) return subject;
  return (
    <>
      {subject} <small>in</small> {stepBaseName(path)}
    </>
  );
}

const isUndone = ({ running, stopped }: ToolStep) => running || stopped;

function editPresentation(step: ToolStep): Partial<StepPresentation> {
  const { path, edits = [] } = step;
  const [only, ...more] = edits;
  const single = more.length === 0 ? (only?.path ?? path) : undefined;
  if (!only && path === undefined) return {};
  const created = more.length === 0 && only?.created;
  const deleted = edits.filter((edit) => edit.deleted).length;
  const isDeletion = deleted > 0 && deleted === edits.length;
  const [doing, done] = isDeletion ? ['Deleting', 'Deleted'] : ['Editing', created ? 'Created' : 'Edited'];
  const files = `${edits.length} files${deleted > 0 && !isDeletion ? `, ${deleted} deleted` : ''}`;
  const { additions, deletions } = lineTotals(edits);
  return {
    icon: single ? <FileIcon name={stepBaseName(single)} /> : <SmallIcon n="pencil" />,
    verb: isUndone(step) ? doing : done,
    subject: single ? stepBaseName(single) : files,
    tooltip: single ?? edits.map((edit) => edit.path).join('\n'),
    counts: only && { added: additions, deleted: deletions },
    // Pictures and the like have no lines to show.
    detail:
      edits.some(({ patch }) => patch) &&
      edits.map((edit, at) => <EditDiff key={at} edit={edit} named={more.length > 0} />),
  };
}

function EditDiff({ edit, named }: { edit: StepEdit; named: boolean }) {
  return (
    <>
      {named && <StepFile icon={edit.deleted ? 'trash' : 'file-diff'} path={edit.path} />}
      <TraceDiff file={edit.path} patch={edit.patch} />
    </>
  );
}

/** Heads what concerns it. */
function StepFile({ icon, path }: { icon: IconName; path: string }) {
  return (
    <p className="step-file">
      <Icon name={icon} size={14} />
      {path}
    </p>
  );
}
