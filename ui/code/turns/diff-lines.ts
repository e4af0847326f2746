export interface DiffLine {
  kind: 'hunk' | 'add' | 'del' | 'context';
  /** In the new file; of a deleted line, in the old one. */
  number?: number;
  text: string;
}

const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;
const FILE_HEADER = /^(?:\+\+\+|---|diff |index |Index:|=+$)/;

/** Lines of a unified diff; no more than `limit` when only the first are shown. */
export function parseUnifiedDiff(patch: string, limit = Number.POSITIVE_INFINITY): DiffLine[] {
  const lines: DiffLine[] = [];
  // A written file has no hunks: every line is new.
  const isNewFile = !/^[^+]/m.test(patch);
  const next = { old: 0, new: isNewFile ? 1 : 0 };
  const left = { old: 0, new: isNewFile ? Number.POSITIVE_INFINITY : 0 };

  for (let from = 0; from < patch.length && lines.length < limit; ) {
    const end = patch.indexOf('\n', from);
    const line = patch.slice(from, end < 0 ? undefined : end);
    from = end < 0 ? patch.length : end + 1;

    const hunk = HUNK.exec(line);
    if (hunk) {
      Object.assign(next, { old: Number(hunk[1]), new: Number(hunk[3]) });
      Object.assign(left, { old: Number(hunk[2] ?? 1), new: Number(hunk[4] ?? 1) });
      lines.push({ kind: 'hunk', text: line });
      continue;
    }
    // Inside a hunk a deleted "-- note" reads "--- note"; only outside is that a header.
    const inHunk = left.old > 0 || left.new > 0;
    if (!inHunk && FILE_HEADER.test(line)) continue;
    const kind = line.startsWith('+') ? 'add' : line.startsWith('-') ? 'del' : 'context';
    if (kind === 'context' && !line.startsWith(' ') && (line !== '' || !inHunk || isNewFile)) continue;

    lines.push({ kind, number: kind === 'del' ? next.old : next.new, text: line.slice(1) });
    if (kind !== 'add') {
      next.old += 1;
      left.old -= 1;
    }
    if (kind !== 'del') {
      next.new += 1;
      left.new -= 1;
    }
  }
  return lines;
}

/** The beginning of a unified diff, in which a line of its own stands wherever something is left out. */
export function firstDiffLines(patch: string, limit: number): DiffLine[] {
  const parsed = parseUnifiedDiff(patch, limit + 2);
  // Nobody misses what comes before the first change.
  const lines = parsed[0]?.kind === 'hunk' ? parsed.slice(1) : parsed;
  return lines.length > limit ? [...lines.slice(0, limit), { kind: 'hunk', text: '…' }] : lines;
}

/** So much of what is the same stays on either side of a change. */
const AROUND = 100;

/**
 * A paragraph is one line, in which a changed word would be lost: of long lines that differ only in part, and of those
 * around a change, most of what is the same is left out.
 */
export function cutLongLines(lines: readonly DiffLine[]): DiffLine[] {
  const cut = lines.map((line) => (line.kind === 'context' ? { ...line, text: cutSame(line.text, 'start') } : line));
  for (let at = 0; at < lines.length; ) {
    const first = at;
    while (lines[at]?.kind === 'del') at++;
    const added = at;
    while (lines[at]?.kind === 'add') at++;
    for (let pair = 0; pair < Math.min(added - first, at - added); pair++) {
      const [old, now] = [lines[first + pair], lines[added + pair]];
      if (!old || !now) break;
      const [before, after] = cutPair(old.text, now.text);
      cut[first + pair] = { ...old, text: before };
      cut[added + pair] = { ...now, text: after };
    }
    if (at === first) at++;
  }
  return cut;
}

/** A line before and after a change. */
function cutPair(old: string, now: string): [before: string, after: string] {
  let [before, after, oldAt, nowAt] = ['', '', 0, 0];
  while (oldAt < old.length || nowAt < now.length) {
    let length = 0;
    while (oldAt + length < old.length && old[oldAt + length] === now[nowAt + length]) length++;
    const same = old.slice(oldAt, oldAt + length);
    const isFirst = oldAt + nowAt === 0;
    [oldAt, nowAt] = [oldAt + length, nowAt + length];
    const isLast = oldAt === old.length && nowAt === now.length;
    const kept = cutSame(same, isFirst ? 'end' : isLast ? 'start' : 'both');
    const [oldNext, nowNext] = nextSame(old, now, oldAt, nowAt);
    before += kept + old.slice(oldAt, oldNext);
    after += kept + now.slice(nowAt, nowNext);
    [oldAt, nowAt] = [oldNext, nowNext];
  }
  return [before, after];
}

/** So many characters hardly stand in a text twice. */
const SURE = 32;
/** After as many that differ no more is compared. */
const FAR = 2000;

/** Where two texts go on alike after a place at which they differ; their ends if that isn't near. */
function nextSame(old: string, now: string, oldAt: number, nowAt: number): [oldNext: number, nowNext: number] {
  const near = now.slice(nowAt, nowAt + FAR);
  const last = Math.min(oldAt + FAR, old.length - SURE);
  for (let at = oldAt; at <= last; ) {
    const found = near.indexOf(old.slice(at, at + SURE));
    if (found >= 0) return [at, nowAt + found];
    const blank = old.indexOf(' ', at);
    if (blank < 0) break;
    at = blank + 1;
  }
  return [old.length, now.length];
}

/** What hasn't changed, but for the ends that are kept. Cuts between words, and never through a character. */
function cutSame(text: string, kept: 'start' | 'end' | 'both'): string {
  if (text.length <= 2 * AROUND) return text;
  const start = text.slice(0, AROUND).replace(/(?:\s\S{0,20}|[\ud800-\udbff])$/, '');
  const end = text.slice(-AROUND).replace(/^(?:\S{0,20}\s|[\udc00-\udfff])/, '');
  return `${kept === 'end' ? '' : start}…${kept === 'start' ? '' : end}`;
}

/** Of several changed files together. */
export function lineTotals(files: readonly { additions: number; deletions: number }[]) {
  return {
    additions: files.reduce((sum, file) => sum + file.additions, 0),
    deletions: files.reduce((sum, file) => sum + file.deletions, 0),
  };
}
