import { hunksBetween, splitLines } from '@varnok/desktop/shared/hunks';

/* Differences between two texts by line. */

const CONTEXT = 3;

/** Whether one text is a version of the other: at least half of the lines with words in them are in both. */
export function isVersionOf(old: Buffer, now: Buffer): boolean {
  const [olds, nows] = [linesWithWords(old), linesWithWords(now)];
  const shared = [...olds].filter((line) => nows.has(line)).length;
  return shared > 0 && 2 * shared >= Math.max(olds.size, nows.size);
}

const linesWithWords = (text: Buffer) =>
  new Set(
    text
      .toString('latin1')
      .split('\n')
      .filter((line) => /\w/.test(line)),
  );

/** A unified diff without file headers. */
export function unifiedDiff(before: string, after: string): { patch: string; additions: number; deletions: number } {
  const [old, now] = [splitLines(before), splitLines(after)];
  const hunks = hunksBetween(old, now);
  const out: string[] = [];
  let [additions, deletions] = [0, 0];
  const put = (mark: string, line: string) =>
    out.push(line.endsWith('\n') ? `${mark}${line}` : `${mark}${line}\n\\ No newline at end of file\n`);
  for (let first = 0; first < hunks.length; ) {
    let last = first;
    // Hunks whose context would touch are shown as one.
    while ((hunks[last + 1]?.oldFrom ?? Number.POSITIVE_INFINITY) - (hunks[last]?.oldTo ?? 0) <= 2 * CONTEXT) last++;
    const group = hunks.slice(first, last + 1);
    const [head, end] = [group[0], group.at(-1)];
    if (!head || !end) break;
    const lead = Math.min(CONTEXT, head.oldFrom);
    const trail = Math.min(CONTEXT, old.length - end.oldTo);
    const range = (from: number, to: number) => {
      const count = to - from + lead + trail;
      return `${count === 0 ? from - lead : from - lead + 1}${count === 1 ? '' : `,${count}`}`;
    };
    out.push(`@@ -${range(head.oldFrom, end.oldTo)} +${range(head.newFrom, end.newTo)} @@\n`);
    let place = head.oldFrom - lead;
    for (const hunk of group) {
      for (const line of old.slice(place, hunk.oldFrom)) put(' ', line);
      for (const line of old.slice(hunk.oldFrom, hunk.oldTo)) put('-', line);
      for (const line of now.slice(hunk.newFrom, hunk.newTo)) put('+', line);
      deletions += hunk.oldTo - hunk.oldFrom;
      additions += hunk.newTo - hunk.newFrom;
      place = hunk.oldTo;
    }
    for (const line of old.slice(place, place + trail)) put(' ', line);
    first = last + 1;
  }
  return { patch: out.join(''), additions, deletions };
}
