import type { Box } from '../document/types';
import type { SourceStyles, SourceStylesById } from '../render/render-records';
import type { MeasuredRoot } from './measured-roots';
import type { RenderWarning } from './warning-texts';

/** A layer whose box is another one than before; CSS pixels. */
export interface BoxChange {
  readonly id: string;
  readonly dx: number;
  readonly dy: number;
  readonly dw: number;
  readonly dh: number;
  /** Whether the write itself didn't name the layer. */
  readonly indirect: boolean;
}

export interface RootComparison {
  /** Of each kind the first few; how many there are, the warnings tell. */
  readonly introduced: readonly string[];
  readonly resolved: readonly string[];
  readonly change_count: number;
  readonly changes: readonly BoxChange[];
}

/** What a write did to a root. `issues` are those of the later state. */
export function compareRoots(
  before: MeasuredRoot,
  after: MeasuredRoot,
  issues: readonly RenderWarning[],
  changedIds: readonly string[],
): RootComparison {
  const earlier = keysOf(before.findings);
  const later = keysOf(issues);
  const named = new Set(changedIds);
  const changes = [...after.boxes].flatMap(([id, box]) => {
    const old = before.boxes.get(id);
    const change = old && movement(old, box);
    return change ? [{ id, ...change, indirect: !named.has(id) }] : [];
  });
  return {
    introduced: firstOfEach([...later].filter((key) => !earlier.has(key))),
    resolved: firstOfEach([...earlier].filter((key) => !later.has(key))),
    change_count: changes.length,
    changes,
  };
}

function keysOf(issues: readonly RenderWarning[]): Set<string> {
  return new Set(issues.map(({ code, layerId }) => `${code}:${layerId ?? '*'}`));
}

/** A mistake in a shared style is in every layer, and what is true of five is true of fifty. */
const MOST_OF_A_KIND = 5;

function firstOfEach(keys: readonly string[]): string[] {
  const counts = new Map<string, number>();
  return keys.filter((key) => {
    const code = key.slice(0, key.indexOf(':'));
    const count = (counts.get(code) ?? 0) + 1;
    counts.set(code, count);
    return count <= MOST_OF_A_KIND;
  });
}

function movement(from: Box, to: Box): Omit<BoxChange, 'id' | 'indirect'> | undefined {
  // Sums of fractions differ in digits that nobody sees.
  const difference = (a: number, b: number) => Math.round(1000 * (b - a)) / 1000 + 0;
  const change = {
    dx: difference(from.x, to.x),
    dy: difference(from.y, to.y),
    dw: difference(from.width, to.width),
    dh: difference(from.height, to.height),
  };
  return Object.values(change).some((value) => value !== 0) ? change : undefined;
}

/** Texts that could be read before a write, and that something around them cuts off since. */
export function newlyCutTexts(before: MeasuredRoot, after: MeasuredRoot): RenderWarning[] {
  return [...after.cutTexts].flatMap(([layerId, name]): RenderWarning[] => {
    if (!before.boxes.has(layerId) || before.cutTexts.has(layerId)) return [];
    const message = `Text layer ${name} (${layerId}) is cut off since this change: what is around it has no room for it.`;
    return [{ code: 'text-clip', severity: 'error', layerId, message }];
  });
}

/** What the written HTML asked for and the drawn layers don't have. */
export function lostProperties(root: MeasuredRoot, source: SourceStylesById): RenderWarning[] {
  return [...root.styles].flatMap(([layerId, rendered]) => {
    const expected: SourceStyles = Object.hasOwn(source, layerId) ? (source[layerId] ?? {}) : {};
    return PROPERTIES.flatMap((key): RenderWarning[] => {
      const value = expected[key];
      if (value === undefined || value === rendered[key]) return [];
      const message = `${layerId} changed ${key} during conversion.`;
      return [{ code: 'property-loss', severity: 'error', layerId, message, metric: `${value} -> ${rendered[key]}` }];
    });
  });
}

const PROPERTIES = ['writingMode', 'textOrientation', 'opacity', 'mixBlendMode'] as const;
