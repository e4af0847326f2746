/* Differences between two texts by line. */

/** A run of lines that differ: `[from, to)` in the old and in the new text. */
export interface Hunk {
  oldFrom: number;
  oldTo: number;
  newFrom: number;
  newTo: number;
}

/** Beyond this many differing lines an exact comparison isn't worth its time. */
const MAX_DIFFERENCES = 2000;

/** Lines with their ends, so that a missing last line feed counts as a difference. */
export const splitLines = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];

export function compareLines(before: readonly string[], after: readonly string[]): Hunk[] {
  let start = 0;
  while (start < before.length && start < after.length && before[start] === after[start]) start++;
  let tail = 0;
  while (
    tail < before.length - start &&
    tail < after.length - start &&
    before[before.length - 1 - tail] === after[after.length - 1 - tail]
  ) {
    tail++;
  }
  const old = before.slice(start, before.length - tail);
  const now = after.slice(start, after.length - tail);
  if (old.length === 0 && now.length === 0) return [];
  const pairs = commonLines(old, now);
  const hunks: Hunk[] = [];
  let [x, y] = [0, 0];
  for (const [a, b] of [...pairs, [old.length, now.length] as const]) {
    if (a > x || b > y) hunks.push({ oldFrom: start + x, oldTo: start + a, newFrom: start + y, newTo: start + b });
    [x, y] = [a + 1, b + 1];
  }
  return hunks;
}

/** Positions of equal lines in both texts, by the shortest edit path; none when there are too many differences. */
function commonLines(old: readonly string[], now: readonly string[]): (readonly [number, number])[] {
  // Lines that only one text has are on no such path, and after a reformatting they are nearly all.
  const [olds, nows] = [new Set(old), new Set(now)];
  const [x, y] = [
    old.flatMap((line, at) => (nows.has(line) ? [at] : [])),
    now.flatMap((line, at) => (olds.has(line) ? [at] : [])),
  ];
  const pairs = shortestPath(
    x.map((at) => old[at] ?? ''),
    y.map((at) => now[at] ?? ''),
  );
  return pairs.map(([a, b]) => [x[a] ?? 0, y[b] ?? 0]);
}

function shortestPath(old: readonly string[], now: readonly string[]): (readonly [number, number])[] {
  if (old.length === 0 || now.length === 0) return [];
  const limit = Math.min(old.length + now.length, MAX_DIFFERENCES);
  const reach = new Int32Array(2 * limit + 3);
  const offset = limit + 1;
  const trace: Int32Array[] = [];
  for (let distance = 0; distance <= limit; distance++) {
    // Only the diagonals reached so far matter for the way back.
    trace.push(reach.slice(offset - distance - 1, offset + distance + 2));
    for (let diagonal = -distance; diagonal <= distance; diagonal += 2) {
      const below = reach[offset + diagonal - 1] ?? 0;
      const above = reach[offset + diagonal + 1] ?? 0;
      let x = diagonal === -distance || (diagonal !== distance && below < above) ? above : below + 1;
      let y = x - diagonal;
      while (x < old.length && y < now.length && old[x] === now[y]) {
        x++;
        y++;
      }
      reach[offset + diagonal] = x;
      if (x >= old.length && y >= now.length) return wayBack(trace, old.length, now.length);
    }
  }
  return [];
}

function wayBack(trace: Int32Array[], oldLength: number, newLength: number): (readonly [number, number])[] {
  const pairs: (readonly [number, number])[] = [];
  let [x, y] = [oldLength, newLength];
  for (let distance = trace.length - 1; distance >= 0; distance--) {
    const reach = trace[distance];
    const at = (diagonal: number) => reach?.[diagonal + distance + 1] ?? 0;
    const diagonal = x - y;
    const down = diagonal === -distance || (diagonal !== distance && at(diagonal - 1) < at(diagonal + 1));
    const from = down ? diagonal + 1 : diagonal - 1;
    const [lastX, lastY] = distance === 0 ? [0, 0] : [at(from), at(from) - from];
    while (x > lastX && y > lastY) pairs.push([--x, --y]);
    [x, y] = [lastX, lastY];
  }
  return pairs.reverse();
}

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
  const hunks = compareLines(old, now);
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
