import { isRecord } from '../document/fields';
import type { CanvasFrame, LayerNode } from '../document/types';
import { cssValue, DRAWING_FIELDS, isPicture } from '../markup/css-declarations';
import { covers, meet } from '../markup/css-parts';

/*
 * A look can be said in several ways: by a field or as plain CSS, at once or for each side. What is
 * written last counts, so it takes away what says the same and would be drawn over it.
 */

const EXTRA = 'style.extraCss.';
const MAPS = ['layout', 'style', 'effects', 'typography'] as const;
/** The CSS property of each field, in the order in which they are drawn. */
const PROPERTIES = new Map<string, string>(
  MAPS.flatMap((map) => DRAWING_FIELDS[map].map(([field, property]) => [`${map}.${field}`, property] as const)),
);
const ORDER: readonly string[] = [...PROPERTIES.keys()];
PROPERTIES.set('style.x', 'left').set('style.y', 'top').set('style.stroke', 'border');

export type Field = readonly [path: string, value: unknown];

export function propertyOf([path, value]: Field): string {
  if (path === 'style.fill' && typeof value === 'string' && isPicture(value)) return 'background-image';
  return PROPERTIES.get(path) ?? (path.startsWith(EXTRA) ? path.slice(EXTRA.length) : '');
}

/** All that a layer or frame says of its look, with what is written as plain CSS. */
export function storedFields(item: CanvasFrame | LayerNode): Field[] {
  const fields = MAPS.flatMap((map) =>
    Object.entries(item[map] ?? {}).flatMap(([name, value]): Field[] =>
      map === 'style' && name === 'extraCss' && isRecord(value)
        ? Object.entries(value).map(([property, inner]) => [EXTRA + property, inner])
        : [[`${map}.${name}`, value]],
    ),
  );
  // That a button has no line by itself is drawn before all lines, and true again without them.
  return fields.filter(([path, value]) => path !== `${EXTRA}border` || value !== '0');
}

/**
 * All that a new value of one field changes; an absent value removes one. What was written `together` with it in
 * another map says something of a part, as "padding-inline" beside "padding", and stays.
 */
export function writtenFields(
  item: CanvasFrame | LayerNode,
  path: string,
  value: unknown,
  together: ReadonlySet<string> = new Set(),
): Field[] {
  const property = propertyOf([path, value]);
  // These two count before the sides by themselves.
  if (!property || path === 'style.x' || path === 'style.y') return [[path, value]];
  // As with most layers, of which thousands may be moved at once.
  if (value === undefined && !item.style?.extraCss) return [[path, value]];
  const newInStroke = path === 'style.stroke' ? changedParts(item.style?.stroke, value) : [];
  const isPart = (other: Field) => together.has(other[0]) && covers(property, propertyOf(other));
  const others = storedFields(item).filter((other) => other[0] !== path && !isPart(other));
  const replaced = others.filter((other) => {
    const [isCss, otherProperty] = [other[0].startsWith(EXTRA), propertyOf(other)];
    if (path !== 'style.stroke') return (isCss || value !== undefined) && covers(property, otherProperty);
    return isCss && (otherProperty === property || newInStroke.some((part) => covers(part, otherProperty)));
  });
  // The last one first: taken back, they come in their old order, which counts in CSS.
  const changes = replaced.reverse().map(([other]): Field => [other, undefined]);
  const isCovered = others.some(
    (other) => !replaced.includes(other) && isDrawnAfter(other[0], path) && meet(propertyOf(other), property),
  );
  if (value === undefined || !ORDER.includes(path) || !isCovered) return [...changes, [path, value]];
  // Behind what would be drawn over it, it counts.
  return [...changes, [path, undefined], [EXTRA + property, cssValue(property, value)]];
}

/** What a new stroke says of all sides. One that has a line of its own keeps it. */
function changedParts(before: unknown, after: unknown): string[] {
  const parts = ['width', 'style', 'color'];
  const changed = isRecord(before) && isRecord(after) ? parts.filter((part) => before[part] !== after[part]) : parts;
  return changed.map((part) => `border-${part}`);
}

function isDrawnAfter(other: string, path: string): boolean {
  if (other.startsWith(EXTRA)) return !/^(?:effects|typography)\./.test(path);
  return ORDER.indexOf(other) > ORDER.indexOf(path);
}
