/*
 * Condenses a group of tool steps into one sentence. Steps still waiting are set aside, the others
 * are sorted into categories, and each category yields one phrase; the phrases are joined with
 * commas and the first letter is capitalised last. Canvas steps are worded by
 * `canvasGroupSummary`, and other categories in which nothing succeeded by `undonePhrase`.
 */
import { canvasGroupSummary } from './canvas-step';
import { counted } from './step-texts';
import type { ToolStep } from './tool-step';

type Members = readonly ToolStep[];

/** One honest sentence for a group of steps: "Explored 3 files, ran 2 commands". */
export function summarizeStepGroup(steps: Members): string {
  const begun = steps.filter((step) => !step.waits);
  // One running step puts the verbs of the whole group into their running form, so finished reads
  // beside a running command give `Exploring 3 files, running 1 command`.
  const running = begun.some((step) => step.running);
  // A `Map` keeps the order of insertion, so the phrases follow the first step of each category.
  const groups = new Map<string, ToolStep[]>();
  for (const step of begun) {
    const category = categoryOf(step);
    const group = groups.get(category);
    if (group) group.push(step);
    else groups.set(category, [step]);
  }
  // Beside reads that weren't all failed or stopped, searches shrink to a bare count, as in
  // `Explored 3 files, 2 searches`.
  const withReads = groups.get('read')?.some(isDone) ?? false;
  const phrases = [...groups].map(([category, members]) => phraseOf(category, members, running, withReads));
  const sentence = [...phrases, ...(begun.length < steps.length ? ['waiting for approval'] : [])].join(', ');
  return sentence.charAt(0).toUpperCase() + sentence.slice(1);
}

function categoryOf({ app, shape, tool }: ToolStep): string {
  // The prefix keeps an app from landing in a category of the same name, such as `shell`.
  if (app !== undefined) return `app:${app}`;
  if (shape === 'list') return 'read';
  return shape ?? (tool || 'other');
}

/**
 * A running step counts as done here; the tense of the phrase tells the difference.
 */
const isDone = ({ failed, stopped }: ToolStep) => !failed && !stopped;

/** What failed or was refused counts only where nothing else was done. */
function phraseOf(category: string, members: Members, running: boolean, withReads: boolean): string {
  const done = members.filter(isDone);
  // These have words of their own for what wasn't done.
  if (category === 'canvas') return canvasGroupSummary(members);
  if (done.length === 0) return undonePhrase(category, members);
  const act = (doing: string, did: string) => (running ? doing : did);
  switch (category) {
    case 'read':
      return `${act('exploring', 'explored')} ${files(done.map(({ path }) => path))}`;
    case 'search':
      if (withReads) return counted(done.length, 'search', 'searches');
      return act('searching', 'searched') + times(done);
    case 'edit': {
      // One step can change some files and delete others, so the two lists are counted apart and
      // either may be empty.
      const edited = done.flatMap(editedPaths);
      const deleted = done.flatMap(deletedPaths);
      return [
        ...(edited.length > 0 ? [`${act('editing', 'edited')} ${files(edited)}`] : []),
        ...(deleted.length > 0 ? [`${act('deleting', 'deleted')} ${files(deleted)}`] : []),
      ].join(', ');
    }
    case 'shell':
      return `${act('running', 'ran')} ${counted(done.length, 'command')}`;
    case 'fetch':
      return `${act('reading', 'read')} ${counted(done.length, 'page')}`;
    case 'websearch':
      return `searched the web${times(done)}`;
    case 'skill':
      return `used ${counted(done.length, 'skill')}`;
    case 'todowrite':
      return 'updated the plan';
    case 'computer':
      return 'used the computer';
    default: {
      const { app, appName } = done[0] ?? {};
      return app === undefined ? counted(done.length, 'other step') : `used ${appName || app}`;
    }
  }
}

function undonePhrase(category: string, members: Members): string {
  // A single stopped step makes the whole phrase `stopped`, even if other members failed.
  const stopped = members.find((step) => step.stopped);
  const act = (doing: string, be: string) => (stopped ? `stopped ${doing}` : `could not ${be}`);
  switch (category) {
    case 'read':
      return `${act('reading', 'read')} ${files(members.map(({ path }) => path))}`;
    case 'edit':
      return `${act('editing', 'edit')} ${files(members.flatMap(editedPaths))}`;
    case 'shell':
      return `${stopped ? 'stopped' : 'could not run'} ${counted(members.length, 'command')}`;
    case 'fetch':
      return `${act('reading', 'read')} ${counted(members.length, 'page')}`;
    default: {
      // Categories without a wording here borrow the verb of a step, lowered to fit into a
      // sentence: `Could not capture` becomes `could not capture`.
      const verb = (stopped ?? members[0])?.verb ?? '';
      return (stopped ? 'stopped ' : '') + verb.charAt(0).toLowerCase() + verb.slice(1);
    }
  }
}

/**
 * Steps on the same file count once: a, b, a is `2 files`. Steps without a path share one
 * undefined entry and add one file together.
 */
const files = (paths: (string | undefined)[]) => counted(new Set(paths).size, 'file');

function editedPaths({ edits, path, id }: ToolStep): string[] {
  // Without edits the step still stands for one file, by its path or else its id. A list holding
  // nothing but deletions gives an empty array, which `??` leaves alone.
  return edits?.filter(({ deleted }) => !deleted).map((edit) => edit.path) ?? [path ?? id];
}

function deletedPaths({ edits = [] }: ToolStep): string[] {
  return edits.filter(({ deleted }) => deleted).map((edit) => edit.path);
}

function times(members: Members): string {
  // One search needs no number: `searched`, but `searched 3 times`.
  return members.length > 1 ? ` ${members.length} times` : '';
}
