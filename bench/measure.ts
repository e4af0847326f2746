import { availableParallelism, loadavg } from 'node:os';

/** One line of the report. */
export interface Figure {
  name: string;
  value: string;
  /** Stands on a line of its own. */
  comparedWith?: string;
  /** Absent for what only explains another figure. */
  target?: string;
  isMet?: boolean;
}

/** What is the same on every machine. Times are not: they only explain, and what should be fast is a ratio. */
type Unit = 'MB' | 'KB' | '%' | 'frames' | '';

export function atMost(name: string, value: number, limit: number, unit: Unit = ''): Figure {
  return { name, value: written(value, unit), target: `at most ${written(limit, unit)}`, isMet: value <= limit };
}

export function atLeast(name: string, value: number, limit: number, unit: Unit = ''): Figure {
  return { name, value: written(value, unit), target: `at least ${written(limit, unit)}`, isMet: value >= limit };
}

/** How many times as long something takes as what a bare program or page does in the same run. */
export function timesAtMost(name: string, ratio: number, limit: number, comparedWith: string): Figure {
  const target = `at most ${written(limit, '×')}`;
  return { name, value: written(ratio, '×'), comparedWith, target, isMet: ratio <= limit };
}

export const note = (name: string, value: number, unit: Unit | 'ms'): Figure => ({ name, value: written(value, unit) });

function written(value: number, unit: Unit | 'ms' | '×'): string {
  const digits = unit === '×' ? 2 : value < 10 && !Number.isInteger(value) ? 1 : 0;
  return `${Number(value.toFixed(digits)).toLocaleString('en')} ${unit}`.trim();
}

export function percentile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(share * sorted.length))] ?? 0;
}

export const median = (values: readonly number[]) => percentile(values, 0.5);

/** Of two things measured in turns: whatever else the machine does slows both. */
export const medianRatio = (values: readonly number[], others: readonly number[]) =>
  median(values.map((value, at) => value / (others[at] ?? Number.NaN)));

const NAME = 76;
const VALUE = 12;
const TARGET = 20;

export function printHead(): void {
  const load = loadavg()[0] ?? 0;
  if (load > availableParallelism() / 2) {
    console.log('Other programs keep this machine busy: times are longer than on one at rest, ratios less so.\n');
  }
  console.log(`${' '.repeat(NAME)}${'figure'.padStart(VALUE)}   ${'target'.padEnd(TARGET)}met`);
}

export function printFigure({ name, value, comparedWith, target = '', isMet }: Figure): void {
  const met = isMet === undefined ? '' : isMet ? 'yes' : 'no';
  console.log(`${name.padEnd(NAME)}${value.padStart(VALUE)}   ${target.padEnd(TARGET)}${met}`.trimEnd());
  if (comparedWith) console.log(`  compared with ${comparedWith}`);
}
