import { type Hunk, hunksBetween, splitLines } from '@varnok/desktop/shared/hunks';
import { unifiedDiff } from './line-diff';
import { ownChange, type TextStep } from './own-change';

/** Comparing a long text takes some hundredths of a second, in which the host answers nobody. */
const MOST_TRIES = 16;

/**
 * What the steps of one side did, amid the words of others as they are `now`: a sentence may have been half typed at
 * the last step. Where others have changed the lines of the steps themselves, these are shown as they were left.
 */
export function currentDiff(steps: readonly TextStep[], now?: string) {
  const left = ownChange(steps);
  let diff = unifiedDiff(left.before, left.after);
  if (now === undefined) return diff;
  const next = splitLines(now);
  let lines = splitLines(steps.at(-1)?.after ?? '');
  let tries = 0;
  /** Takes in what others have changed, from the end on; if not all of it can be, one half after the other. */
  const takeIn = (hunks: readonly Hunk[]) => {
    if (hunks.length === 0 || tries === MOST_TRIES) return;
    tries += 1;
    const later = [...lines];
    for (const { oldFrom, oldTo, newFrom, newTo } of hunks) {
      later.splice(oldFrom, oldTo - oldFrom, ...next.slice(newFrom, newTo));
    }
    const text = later.join('');
    const { before, after } = ownChange([...steps, { before: text, after: text }]);
    const found = unifiedDiff(before, after);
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
