import { type Hunk, hunksBetween, splitLines } from '@varnok/desktop/shared/hunks';
import { unifiedDiff } from './line-diff';
import { closed } from './line-merge';
import { ownChange, type TextStep } from './own-change';

/** Milliseconds after which no other try begins: meanwhile the host answers nobody, and one may take as long. */
const LONGEST = 100;
/** Lines. In a text that is nearly all new others have hardly anything of their own, and looking for it takes longest. */
const MOST_CHANGED = 2000;

/** A missing end of the last line counts only when nothing else differs. */
function diffOf({ before, after }: TextStep) {
  const diff = unifiedDiff(closed(before), closed(after));
  return diff.patch === '' ? unifiedDiff(before, after) : diff;
}

/**
 * What the steps of one side did, amid the words of others as they are `now`: a sentence may have been half typed at
 * the last step. Where others have changed the lines of the steps themselves, these are shown as they were left.
 */
export function currentDiff(steps: readonly TextStep[], now?: string) {
  const start = performance.now();
  const left = ownChange(steps);
  let diff = diffOf(left);
  // Of a file that the steps deleted nothing is left to go on with: another one has its name now.
  if (now === undefined || left.after === '' || diff.additions + diff.deletions > MOST_CHANGED) return diff;
  const next = splitLines(now);
  let lines = splitLines(steps.at(-1)?.after ?? '');
  /** Takes in what others have changed, from the end on; if not all of it can be, one half after the other. */
  const takeIn = (hunks: readonly Hunk[]) => {
    if (hunks.length === 0 || performance.now() - start > LONGEST) return;
    const later = [...lines];
    for (const { oldFrom, oldTo, newFrom, newTo } of hunks) {
      later.splice(oldFrom, oldTo - oldFrom, ...next.slice(newFrom, newTo));
    }
    const text = later.join('');
    const found = diffOf(ownChange([...steps, { before: text, after: text }]));
    if (found.additions === diff.additions && found.deletions === diff.deletions) [lines, diff] = [later, found];
    else if (hunks.length > 1) {
      const half = hunks.length >> 1;
      takeIn(hunks.slice(0, half));
      takeIn(hunks.slice(half));
    }
  };
  takeIn(hunksBetween(lines, next).reverse());
  return diff;
}
