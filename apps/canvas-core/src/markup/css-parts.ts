/**
 * Tells whether CSS properties set the same things by breaking them down to the single properties
 * they end in. The table of shorthands is built while the module loads, then each of its names is
 * resolved once into a map that both exported questions read. A property that isn't in the table
 * stands for itself. The order of the sides matters, because boxParts takes them by position.
 */
const SIDES = ['top', 'right', 'bottom', 'left'];
const CORNERS = ['top-left', 'top-right', 'bottom-right', 'bottom-left'];
const LINE = ['width', 'style', 'color'];

/** What each shorthand sets; a part may be a shorthand again. */
const SHORTHANDS: Readonly<Record<string, readonly string[]>> = {
  gap: ['row-gap', 'column-gap'],
  overflow: ['overflow-x', 'overflow-y'],
  flex: ['flex-grow', 'flex-shrink', 'flex-basis'],
  'flex-flow': ['flex-direction', 'flex-wrap'],
  'place-items': ['align-items', 'justify-items'],
  'place-content': ['align-content', 'justify-content'],
  'place-self': ['align-self', 'justify-self'],
  'grid-area': ['grid-row', 'grid-column'],
  'grid-row': ['grid-row-start', 'grid-row-end'],
  'grid-column': ['grid-column-start', 'grid-column-end'],
  grid: ['grid-template', 'grid-auto-flow', 'grid-auto-columns', 'grid-auto-rows'],
  'grid-template': ['grid-template-columns', 'grid-template-rows', 'grid-template-areas'],
  background: partsOf('background', ['color', 'image', 'size', 'position', 'repeat', 'clip', 'origin', 'attachment']),
  mask: partsOf('mask', ['image', 'size', 'position', 'repeat', 'clip', 'origin', 'composite', 'mode']),
  border: partsOf('border', SIDES),
  ...Object.fromEntries(SIDES.map((side) => [`border-${side}`, partsOf(`border-${side}`, LINE)])),
  ...Object.fromEntries(LINE.map((part) => [`border-${part}`, SIDES.map((side) => `border-${side}-${part}`)])),
  'border-radius': CORNERS.map((corner) => `border-${corner}-radius`),
  outline: partsOf('outline', LINE),
  font: [...partsOf('font', ['family', 'size', 'weight', 'style', 'variant-numeric']), 'line-height'],
  'text-decoration': partsOf('text-decoration', ['line', 'style', 'color', 'thickness']),
  ...boxParts('padding', partsOf('padding', SIDES)),
  ...boxParts('margin', partsOf('margin', SIDES)),
  ...boxParts('inset', SIDES),
};

/**
 * Has to stay a function declaration, as does boxParts: the table above calls both while it is
 * being built, when a const down here would not be set yet.
 */
function partsOf(property: string, names: readonly string[]): string[] {
  return names.map((name) => `${property}-${name}`);
}

/** The sides of a box also have names that depend on the direction of writing. */
function boxParts(box: string, [top = '', right = '', bottom = '', left = '']: readonly string[]) {
  // The block and inline names lead to physical and flow-relative sides alike, so "padding-block"
  // covers "padding-top" as well as "padding-block-start", and "padding" ends in eight single
  // names.
  return {
    [box]: [`${box}-block`, `${box}-inline`],
    [`${box}-block`]: [top, bottom, `${box}-block-start`, `${box}-block-end`],
    [`${box}-inline`]: [right, left, `${box}-inline-start`, `${box}-inline-end`],
  };
}

/**
 * Goes down until a name has no entry, so the table must not contain a circle. "border" gives four
 * sides and then twelve names such as "border-top-width".
 */
const single = (property: string): readonly string[] => SHORTHANDS[property]?.flatMap(single) ?? [property];
const SINGLE = new Map(Object.keys(SHORTHANDS).map((name) => [name, single(name)]));
const singleOf = (property: string) => SINGLE.get(property) ?? [property];

/** Whether a CSS property sets all that another one does, as "padding" does for "padding-top". */
export function covers(property: string, other: string): boolean {
  const own = singleOf(property);
  // The order of the arguments counts: "padding-top" doesn't cover "padding", since
  // "padding-bottom" is already missing from its own list.
  return singleOf(other).every((part) => own.includes(part));
}

/** Whether two CSS properties set something in common, as "border-top" and "border-color" do. */
export function meet(property: string, other: string): boolean {
  const own = singleOf(property);
  // For "border-top" and "border-color" the one shared name is "border-top-color".
  return singleOf(other).some((part) => own.includes(part));
}
