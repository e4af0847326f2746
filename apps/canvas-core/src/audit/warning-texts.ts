/** One finding of an audit. */
export interface RenderWarning {
  readonly code: string;
  readonly severity: 'error' | 'warning';
  /** Absent for what concerns no single layer. */
  readonly layerId?: string;
  readonly message: string;
  /** A short measurement. */
  readonly metric?: string;
}

/** Findings as agents read them. */
export function formatRenderWarnings(warnings: readonly RenderWarning[]): string[] {
  return warnings.map(({ code, message, metric }) => `[${code}] ${message}${metric ? ` (${metric})` : ''}`);
}

/** What has no code in front: messages about fonts, icons and markup. */
const OTHER = '__other__';
const OUT_OF_FRAME_FIX =
  ' Fix: keep multi-column layouts inside one root flex/grid section filling width:100%; height:100%, or pass replace_all:true when rewriting the frame.';

/** The texts by code, of each code the first few and how many more there are: one fault often shows on many layers. */
export function summarizeAgentRenderWarnings(texts: readonly string[], maxPerCode = 5): string[] {
  const groups = new Map<string, { readonly told: Set<string>; more: number }>();
  for (const text of texts) {
    const code = /^\[([a-z\d-]+)\]/i.exec(text)?.[1]?.toLowerCase() ?? OTHER;
    const group = groups.get(code) ?? { told: new Set(), more: 0 };
    groups.set(code, group);
    // Some were summed up before, each root for itself.
    const more = SUMMARY.exec(text)?.[1];
    if (more) group.more += Number(more);
    else group.told.add(text);
  }
  return [...groups].flatMap(([code, { told, more }]) => {
    const left = Math.max(0, told.size - maxPerCode) + more;
    if (left === 0) return [...told];
    const fix = code === 'out-of-frame' ? OUT_OF_FRAME_FIX : '';
    return [...[...told].slice(0, maxPerCode), `[${code}] ... and ${left} more ${code} warning(s).${fix}`];
  });
}
const SUMMARY = /^\[[\w-]+\] \.\.\. and (\d+) more /;
