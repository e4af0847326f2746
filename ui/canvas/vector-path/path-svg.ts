import { escapeHtml, type PathPatch, type PathPrimitive, SVG_PRIMITIVE_TAGS } from '@varnok/canvas-core/interface';

const NAMESPACE = 'http://www.w3.org/2000/svg';
const FALLBACK_BOX = '0 0 24 24';

/** Holds shapes that are drawn elsewhere, or not at all. */
const DEFINITIONS = new Set(['defs', 'clipPath', 'mask', 'marker', 'pattern', 'symbol']);
/** What a shape takes from the groups around it. */
const INHERITED = [
  ...'fill fill-opacity fill-rule stroke stroke-opacity stroke-width stroke-dasharray stroke-dashoffset'.split(' '),
  ...'stroke-linecap stroke-linejoin stroke-miterlimit'.split(' '),
];
/** The path layer has them itself. */
const OF_ROOT = new Set(['fill', 'stroke', 'stroke-width']);

type Attributes = Readonly<Record<string, string>>;

/** A path layer as an SVG document of its own. */
export function serializePathSvg({ viewBox, primitives = [], fill, stroke, strokeWidth }: PathPatch): string {
  const box = viewBox || FALLBACK_BOX;
  const sides = box.trim().split(/\s+/);
  const side = (at: number) => (sides.length === 4 && Number.isFinite(Number(sides[at])) ? Number(sides[at]) : 24);
  const root = written({
    xmlns: NAMESPACE,
    viewBox: box,
    width: `${side(2)}`,
    height: `${side(3)}`,
    fill: fill ?? 'none',
    ...(stroke && { stroke }),
    ...(strokeWidth && { 'stroke-width': strokeWidth }),
  });
  const shapes = primitives.map(
    ({ tag, d, attrs }, index) => `<${tag}${written({ id: `prim_${index}`, ...(d && { d }), ...attrs })}/>`,
  );
  return `<svg${root}>${shapes.join('')}</svg>`;
}

const written = (attributes: Attributes) =>
  Object.entries(attributes)
    .map(([name, value]) => ` ${name}="${escapeHtml(value)}"`)
    .join('');

/** What an SVG document draws, as a path layer: groups are gone, their transforms and paint are with their shapes. */
export function parsePathSvg(text: string, fallbackBox = FALLBACK_BOX): PathPatch & { primitives: PathPrimitive[] } {
  const root = new DOMParser().parseFromString(text, 'image/svg+xml').querySelector('svg');
  if (!root || root.querySelector('parsererror')) throw new Error('Edited SVG does not contain a valid <svg> root.');
  const own = (name: string) => root.getAttribute(name) ?? undefined;
  const [fill, stroke, strokeWidth] = [own('fill'), own('stroke'), own('stroke-width')];
  const paint = paintOf(root, {});
  return {
    viewBox: own('viewBox') || own('viewbox') || fallbackBox,
    primitives: shapesIn(root, {
      paint: Object.fromEntries(Object.entries(paint).filter(([name]) => !OF_ROOT.has(name))),
      transform: '',
      opacity: 1,
    }),
    ...(fill !== undefined && { fill }),
    ...(stroke !== undefined && { stroke }),
    ...(strokeWidth !== undefined && { strokeWidth }),
  };
}

interface Surroundings {
  readonly paint: Attributes;
  readonly transform: string;
  readonly opacity: number;
}

function shapesIn(parent: Element, around: Surroundings): PathPrimitive[] {
  return [...parent.children].flatMap((element): PathPrimitive[] => {
    const name = element.localName;
    if (DEFINITIONS.has(name)) return [];
    const paint = paintOf(element, around.paint);
    const transform = `${around.transform} ${element.getAttribute('transform') ?? ''}`.trim();
    const opacity = around.opacity * Number.parseFloat(element.getAttribute('opacity') ?? '1');
    const tag = SVG_PRIMITIVE_TAGS.find((known) => known === name.toLowerCase());
    if (!tag) return shapesIn(element, { paint, transform, opacity });
    const { id: _id, d, style: _style, ...attrs } = attributesOf(element);
    return [
      {
        tag,
        ...(d !== undefined && { d }),
        attrs: {
          ...attrs,
          ...paint,
          ...(transform && { transform }),
          ...(opacity < 1 && { opacity: String(opacity) }),
        },
      },
    ];
  });
}

const attributesOf = (element: Element): Record<string, string> =>
  Object.fromEntries([...element.attributes].map(({ name, value }) => [name, value]));

/** The nearest says it, and a style more than an attribute. */
function paintOf(element: Element, around: Attributes): Attributes {
  const style = element instanceof SVGElement ? element.style : undefined;
  const paint: Record<string, string> = { ...around };
  for (const name of INHERITED) {
    const value = style?.getPropertyValue(name) || element.getAttribute(name);
    if (value) paint[name] = value;
  }
  return paint;
}
