/** Three numbers, and perhaps a suffix such as "-beta.2". */
export const versionPattern = /^\d+\.\d+\.\d+(?:[-.][0-9A-Za-z.-]+)?$/;

/** Negative when `a` comes before `b`. A suffix sorts after the plain version. */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [parts(a), parts(b)];
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const x = left[i] ?? 0;
    const y = right[i] ?? 0;
    if (x === y) continue;
    if (typeof x === 'number' && typeof y === 'number') return x - y;
    const [m, n] = [String(x), String(y)];
    if (m !== n) return m < n ? -1 : 1;
  }
  return 0;
}

const parts = (version: string) => version.split(/[.+-]/).map((part) => (/^\d+$/.test(part) ? Number(part) : part));
