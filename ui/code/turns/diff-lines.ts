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

/** Of several changed files together. */
export function lineTotals(files: readonly { additions: number; deletions: number }[]) {
  return {
    additions: files.reduce((sum, file) => sum + file.additions, 0),
    deletions: files.reduce((sum, file) => sum + file.deletions, 0),
  };
}
