/* What of SVG designs and icons may hold. It imports nothing, so that the build can take it as it is. */

export const SVG_PRIMITIVE_TAGS = ['path', 'rect', 'circle', 'ellipse', 'line', 'polyline', 'polygon'] as const;

const GEOMETRY = 'x y width height rx ry cx cy r x1 y1 x2 y2 points pathLength';
const PAINT = 'fill fill-opacity fill-rule clip-rule opacity paint-order stroke stroke-opacity stroke-width';
const LINE = 'stroke-dasharray stroke-dashoffset stroke-linecap stroke-linejoin stroke-miterlimit vector-effect';

type Word<Text extends string> = Text extends `${infer First} ${infer Others}` ? First | Word<Others> : Text;
export type DrawingAttribute = Word<typeof GEOMETRY | typeof PAINT | typeof LINE> | 'd' | 'transform';

/** Attributes by which a shape has its place and form, before any transform. */
export const GEOMETRY_ATTRIBUTES: ReadonlySet<string> = new Set(GEOMETRY.split(' '));

/** All that a shape is drawn with; others are left out, also for safety. */
export const DRAWING_ATTRIBUTES: ReadonlySet<string> = new Set(`d transform ${GEOMETRY} ${PAINT} ${LINE}`.split(' '));
