import { hunksBetween, splitLines } from '@varnok/desktop/shared/hunks';
import { closed, mergeChange } from './line-merge';

/* Tells what one side did to a text from what others wrote into it in between. */

export interface TextStep {
  before: string;
  after: string;
}

interface Line {
  text: string;
  /** Whether it would be there without the steps, and whether it is there with them. */
  without: boolean;
  now: boolean;
}

/** All steps as one, oldest first. What others wrote between two of them is there before and after it. */
export function ownChange(steps: readonly TextStep[]): TextStep {
  const [first = { before: '', after: '' }, ...later] = steps;
  if (later.length === 0) return first;
  const undone = withoutSteps(steps);
  if (undone !== undefined) return { before: undone, after: closedLines(steps.at(-1)?.after ?? '').join('') };
  let lines = closedLines(first.before).map((text): Line => ({ text, without: true, now: true }));
  let last = first.before;
  for (const { before, after } of steps) {
    if (before !== last) lines = rewritten(lines, withoutMarks(closedLines(before)), true);
    lines = rewritten(lines, closedLines(after), false);
    last = after;
  }
  const textOf = (which: 'without' | 'now') => lines.flatMap((line) => (line[which] ? [line.text] : [])).join('');
  return { before: textOf('without'), after: textOf('now') };
}

/** What undo would leave of the last text; undefined when others have changed the same words. */
function withoutSteps(steps: readonly TextStep[]): string | undefined {
  // Merged byte by byte, as undo does it.
  const bytesOf = (lines: readonly string[]) => Buffer.from(lines.join('')).toString('latin1');
  let text = bytesOf(closedLines(steps.at(-1)?.after ?? ''));
  for (const [at, { before, after }] of [...steps.entries()].reverse()) {
    const lines = closedLines(before);
    const merged = mergeChange(bytesOf(closedLines(after)), bytesOf(at > 0 ? withoutMarks(lines) : lines), text);
    if (merged.unclear.length > 0) return undefined;
    text = merged.text;
  }
  return Buffer.from(text, 'latin1').toString();
}

/**
 * Lines that are gone stay in the list as long as they would be there without the steps, and may come back. They keep
 * their places: a new line stands right below the one that it replaces, an added one above all that is gone there.
 */
function rewritten(lines: readonly Line[], next: readonly string[], byOthers: boolean): Line[] {
  const stay = (from: number, to?: number) => lines.slice(from, to).map((line) => ({ ...line, now: true }));
  const parts: Line[][] = [];
  let place = 0;
  const hunks = hunksBetween(
    lines.map(({ text }) => text),
    next,
  );
  for (const { oldFrom, oldTo, newFrom, newTo } of hunks) {
    const old = lines.slice(oldFrom, oldTo);
    const added = next.slice(newFrom, newTo).map((text) => ({ text, without: byOthers, now: true }));
    const last = old.findLastIndex(({ now }) => now);
    let placed = last < 0 ? added.length : 0;
    parts.push(stay(place, oldFrom), added.slice(0, placed));
    for (const [at, line] of old.entries()) {
      if (line.without && !(line.now && byOthers)) parts.push([{ ...line, now: false }]);
      if (!line.now) continue;
      const end = at === last ? added.length : placed + 1;
      parts.push(added.slice(placed, end));
      placed = end;
    }
    place = oldTo;
  }
  return [...parts, stay(place)].flat();
}

const closedLines = (text: string) => splitLines(closed(text));

/** Without the marks that Git leaves in the middle of a merge, which nobody wrote. */
function withoutMarks(lines: readonly string[]): string[] {
  let isWithin = false;
  return lines.filter((line) => {
    if (line.startsWith('<<<<<<< ')) isWithin = true;
    const isMark = isWithin && /^(?:<{7} |={7}\s*$|>{7} )/.test(line);
    if (line.startsWith('>>>>>>> ')) isWithin = false;
    return !isMark;
  });
}
