/* Differences between two texts by their lines, or between two lines by their words. */

/** A run of pieces that differ: `[from, to)` in the old and in the new text. */
export interface Hunk {
  oldFrom: number;
  oldTo: number;
  newFrom: number;
  newTo: number;
}

/** Lines with their ends, so that a missing last line feed counts as a difference. */
export const splitLines = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? [];

/** How many pieces, or characters, two texts share at the beginning, and of the rest at the end. */
export function sameEnds(old: ArrayLike<string>, now: ArrayLike<string>): { start: number; end: number } {
  const most = Math.min(old.length, now.length);
  let start = 0;
  while (start < most && old[start] === now[start]) start++;
  let end = 0;
  while (end < most - start && old[old.length - 1 - end] === now[now.length - 1 - end]) end++;
  return { start, end };
}

export function hunksBetween(before: readonly string[], after: readonly string[]): Hunk[] {
  const { start, end } = sameEnds(before, after);
  const [old, now] = [before.slice(start, before.length - end), after.slice(start, after.length - end)];
  const hunks: Hunk[] = [];
  let [x, y] = [0, 0];
  for (const [a, b] of [...commonPieces(old, now), [old.length, now.length] as const]) {
    if (a > x || b > y) hunks.push({ oldFrom: start + x, oldTo: start + a, newFrom: start + y, newTo: start + b });
    [x, y] = [a + 1, b + 1];
  }
  return hunks;
}

/** Places in both texts. */
type Pair = readonly [old: number, now: number];

/** Where equal pieces stand that follow each other in both texts. */
function commonPieces(old: readonly string[], now: readonly string[]): Pair[] {
  const { pairs, end } = shortestPath(old, now, [0, 0]);
  if (end[0] === old.length && end[1] === now.length) return pairs;
  // Pieces that only one text has are on no path, and after a reformatting they are nearly all.
  const places = new Map<string, number>();
  for (const [at, piece] of old.entries()) places.set(piece, at);
  const placeOf = (piece: string) => places.get(piece) ?? -1;
  const [olds, nows] = [old.map(placeOf), now.map(placeOf)];
  const inNow = new Set(nows);
  const x = [...olds.keys()].filter((at) => inNow.has(olds[at] ?? -1));
  const y = [...nows.keys()].filter((at) => nows[at] !== -1);
  const [one, other] = [x.map((at) => olds[at]), y.map((at) => nows[at])];
  const all: Pair[] = [];
  let place: Pair = [0, 0];
  for (let count = 0; count < MOST_PATHS && place[0] < x.length && place[1] < y.length; count++) {
    const path = shortestPath(one, other, place);
    for (const [a, b] of path.pairs) all.push([x[a] ?? 0, y[b] ?? 0]);
    place = path.end;
  }
  return all;
}

/** The time for a path grows with the square of its differences, so where there are more, several follow each other. */
const MOST_DIFFERENCES = 1000;
/** What lies beyond counts as different: large texts must not take seconds. */
const MOST_PATHS = 40;

/** The way through both texts from `start` that leaves out the fewest pieces, as far as it gets. */
function shortestPath<T>(old: readonly T[], now: readonly T[], start: Pair): { pairs: Pair[]; end: Pair } {
  const reach = new Int32Array(2 * MOST_DIFFERENCES + 3).fill(start[0]);
  const offset = MOST_DIFFERENCES + 1;
  const skew = start[0] - start[1];
  const trace: Int32Array[] = [];
  let [endX, endY] = start;
  while (trace.length <= MOST_DIFFERENCES && (endX < old.length || endY < now.length)) {
    const distance = trace.length;
    // Only the diagonals reached so far matter for the way back.
    trace.push(reach.slice(offset - distance - 1, offset + distance + 2));
    for (let diagonal = -distance; diagonal <= distance; diagonal += 2) {
      const below = reach[offset + diagonal - 1] ?? 0;
      const above = reach[offset + diagonal + 1] ?? 0;
      let x = diagonal === -distance || (diagonal !== distance && below < above) ? above : below + 1;
      let y = x - skew - diagonal;
      while (x < old.length && y < now.length && old[x] === now[y]) {
        x++;
        y++;
      }
      reach[offset + diagonal] = x;
      if (x + y > endX + endY && x <= old.length && y <= now.length) [endX, endY] = [x, y];
    }
  }
  return { pairs: wayBack(trace, start, [endX, endY]), end: [endX, endY] };
}

function wayBack(trace: readonly Int32Array[], start: Pair, end: Pair): Pair[] {
  const pairs: Pair[] = [];
  const skew = start[0] - start[1];
  let [x, y] = end;
  for (let distance = trace.length - 1; distance >= 0; distance--) {
    const reach = trace[distance];
    const at = (diagonal: number) => reach?.[diagonal + distance + 1] ?? 0;
    const diagonal = x - y - skew;
    const down = diagonal === -distance || (diagonal !== distance && at(diagonal - 1) < at(diagonal + 1));
    const from = down ? diagonal + 1 : diagonal - 1;
    const [lastX, lastY] = distance === 0 ? start : [at(from), at(from) - from - skew];
    while (x > lastX && y > lastY) pairs.push([--x, --y]);
    [x, y] = [lastX, lastY];
  }
  return pairs.reverse();
}
