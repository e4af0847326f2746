import { canvasGroupSummary } from './canvas-step';
import { counted } from './step-texts';
import type { ToolStep } from './tool-step';

type Members = readonly ToolStep[];

/** One honest sentence for a group of steps: "Explored 3 files, ran 2 commands". */
export function summarizeStepGroup(steps: Members): string {
  const begun = steps.filter((step) => !step.waits);
  const running = begun.some((step) => step.running);
  const groups = new Map<string, ToolStep[]>();
  for (const step of begun) {
    const category = categoryOf(step);
    const group = groups.get(category);
    if (group) group.push(step);
    else groups.set(category, [step]);
  }
  const phrases = [...groups].map(([category, members]) => phraseOf(category, members, running, groups.has('read')));
  const sentence = [...phrases, ...(begun.length < steps.length ? ['waiting for approval'] : [])].join(', ');
  return sentence.charAt(0).toUpperCase() + sentence.slice(1);
}

function categoryOf({ app, shape, tool }: ToolStep): string {
  if (app !== undefined) return `app:${app}`;
  if (shape === 'list') return 'read';
  return shape ?? (tool || 'other');
}

function phraseOf(category: string, members: Members, running: boolean, withReads: boolean): string {
  const act = (doing: string, did: string) => (running ? doing : did);
  const done = members.filter(({ failed, stopped }) => !failed && !stopped);
  const undone = (stopped: string, failed: string) => (members.some((step) => step.stopped) ? stopped : failed);
  switch (category) {
    case 'read':
      return `${act('exploring', 'explored')} ${counted(new Set(members.map(({ path }) => path)).size, 'file')}`;
    case 'search':
      if (withReads) return counted(members.length, 'search', 'searches');
      return act('searching', 'searched') + times(members);
    case 'edit': {
      const files = (paths: string[]) => counted(new Set(paths).size, 'file');
      if (done.length === 0) {
        return `${undone('stopped editing', 'could not edit')} ${files(members.flatMap(editedPaths))}`;
      }
      const edited = done.flatMap(editedPaths);
      const deleted = done.flatMap(deletedPaths);
      return [
        ...(edited.length > 0 ? [`${act('editing', 'edited')} ${files(edited)}`] : []),
        ...(deleted.length > 0 ? [`${act('deleting', 'deleted')} ${files(deleted)}`] : []),
      ].join(', ');
    }
    case 'shell':
      return done.length > 0
        ? `${act('running', 'ran')} ${counted(done.length, 'command')}`
        : `${undone('stopped', 'could not run')} ${counted(members.length, 'command')}`;
    case 'fetch':
      return `${act('reading', 'read')} ${counted(members.length, 'page')}`;
    case 'websearch':
      return `searched the web${times(members)}`;
    case 'skill':
      return `used ${counted(members.length, 'skill')}`;
    case 'todowrite':
      return 'updated the plan';
    case 'computer':
      return 'used the computer';
    case 'canvas':
      return canvasGroupSummary(members);
    default: {
      const { app, appName } = members[0] ?? {};
      return app === undefined ? counted(members.length, 'other step') : `used ${appName || app}`;
    }
  }
}

function editedPaths({ edits, path, id }: ToolStep): string[] {
  return edits?.filter(({ deleted }) => !deleted).map((edit) => edit.path) ?? [path ?? id];
}

function deletedPaths({ edits = [] }: ToolStep): string[] {
  return edits.filter(({ deleted }) => deleted).map((edit) => edit.path);
}

function times(members: Members): string {
  return members.length > 1 ? ` ${members.length} times` : '';
}
