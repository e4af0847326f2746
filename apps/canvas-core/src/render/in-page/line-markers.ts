/**
 * Replaces the references from a line to its markers with copies of the marker shapes, placed as
 * siblings of the line. Computed styles give the markers, the geometry gives corners with a
 * direction, and each pair of marker and corner becomes a group with its own matrix and paint. The
 * line must be rendered in the document, since styles, lengths and screen matrices are read from
 * it.
 */
const PAINT =
  'color fill fill-opacity stroke stroke-opacity stroke-width stroke-dasharray stroke-linecap stroke-linejoin';

/** Draws the arrow heads and dots of a line as shapes of their own, right behind it. */
export function drawMarkers(line: SVGGraphicsElement, warn: (text: string) => void): void {
  const style = getComputedStyle(line);
  const [start, mid, end] = [style.markerStart, style.markerMid, style.markerEnd].map((value) => markerOf(line, value));
  if (!start && !mid && !end) return;
  const corners = cornersOf(line as SVGGeometryElement);
  const drawn = [
    start && markerAt(start, line, corners.at(0), true),
    ...corners.slice(1, -1).map((corner) => mid && markerAt(mid, line, corner)),
    end && markerAt(end, line, corners.at(-1)),
  ];
  // Directly after the line, the marks paint over it but still under the siblings that follow.
  line.after(...drawn.filter((marker) => marker !== undefined));
  if (mid && line.localName === 'path') {
    warn('marker-mid of a <path> is left out: draw the marks as shapes, or the line as a <polyline>.');
  }
}

function markerOf(line: Element, value: string): SVGMarkerElement | undefined {
  const id = /^url\(["']?#([^"')]+)/.exec(value)?.[1] ?? '';
  const marker = id && (line.getRootNode() as Document).getElementById(id);
  return marker instanceof SVGMarkerElement ? marker : undefined;
}

/** A point of a line, with the direction that the line has there in degrees. */
interface Corner {
  readonly x: number;
  readonly y: number;
  readonly angle: number;
}

/** Of a path only its ends. */
function cornersOf(line: SVGGeometryElement): Corner[] {
  const points = line instanceof SVGPolylineElement || line instanceof SVGPolygonElement ? [...line.points] : [];
  // A polygon closes on its first point, so that point is repeated: a triangle gives four corners,
  // with the end mark where the start mark is.
  if (line instanceof SVGPolygonElement) points.push(...points.slice(0, 1));
  if (points.length === 0) {
    const length = line.getTotalLength();
    // The direction at an end is taken from a short piece of the path: for a length of 200, the
    // points at 0 and 0.2.
    const near = length / 1000;
    const [first, second, last, beforeLast] = [0, near, length, length - near].map((at) => line.getPointAtLength(at));
    if (!first || !second || !last || !beforeLast) return [];
    return [cornerAt(first, [first, second]), cornerAt(last, [beforeLast, last])];
  }
  return points.map((point, at) => {
    // At either end the missing neighbour is the point itself, which adds a zero vector and leaves
    // the direction to the other side.
    const [before = point, after = point] = [points[at - 1], points[at + 1]];
    return cornerAt(point, [before, point], [point, after]);
  });
}

/** Between two lines, the middle of their directions. */
function cornerAt({ x, y }: DOMPoint, ...lines: readonly (readonly [from: DOMPoint, to: DOMPoint])[]): Corner {
  // Each piece counts with length one, so a long one doesn't outweigh a short one: right (1, 0)
  // and down (0, 1) add up to (1, 1), which is 45 degrees.
  const sum = { x: 0, y: 0 };
  for (const [from, to] of lines) {
    const length = Math.hypot(to.x - from.x, to.y - from.y) || 1;
    sum.x += (to.x - from.x) / length;
    sum.y += (to.y - from.y) / length;
  }
  return { x, y, angle: (Math.atan2(sum.y, sum.x) * 180) / Math.PI };
}

/** The marker's shapes where and as large as a browser draws them. */
function markerAt(
  marker: SVGMarkerElement,
  line: SVGGraphicsElement,
  corner: Corner | undefined,
  isStart = false,
): SVGGElement | undefined {
  const around = line.parentElement instanceof SVGGraphicsElement && line.parentElement.getScreenCTM();
  const own = line.getScreenCTM();
  if (!corner || !around || !own) return undefined;
  const orient = marker.getAttribute('orient') ?? '0';
  const turned = corner.angle + (isStart && orient === 'auto-start-reverse' ? 180 : 0);
  // The group gets the line's parent, so the parent's matrix is taken out and only the line's own
  // transform remains. The steps after it apply to the shapes in reverse: the reference point
  // moves to the origin, then come scale, rotation and the shift to the corner.
  const matrix = DOMMatrix.fromMatrix(around)
    .inverse()
    .multiply(DOMMatrix.fromMatrix(own))
    .translate(corner.x, corner.y)
    .rotate(orient.startsWith('auto') ? turned : Number.parseFloat(orient) || 0)
    .scale(scaleOf(marker, line))
    .translate(-marker.refX.baseVal.value, -marker.refY.baseVal.value);
  const group = document.createElementNS('http://www.w3.org/2000/svg', 'g');
  group.setAttribute('transform', `${matrix}`);
  // It looks as it would where it is defined.
  const defined = getComputedStyle(marker);
  // The copies no longer inherit from the marker, so the group hands these values down to them.
  for (const name of PAINT.split(' ')) group.style.setProperty(name, defined.getPropertyValue(name));
  const { opacity, stroke, fill } = getComputedStyle(line);
  group.style.opacity = opacity;
  group.append(...[...marker.children].map((child) => child.cloneNode(true)));
  const copies = group.querySelectorAll<SVGElement>('*');
  // Both lists are in document order, so an index means the same shape in each. Styles are read
  // from the originals because the copies aren't in the document yet.
  for (const [index, shape] of marker.querySelectorAll('*').entries()) {
    for (const name of ['fill', 'stroke']) {
      const paint = getComputedStyle(shape).getPropertyValue(name);
      if (paint.startsWith('context-'))
        copies[index]?.style.setProperty(name, paint === 'context-fill' ? fill : stroke);
    }
  }
  return group;
}

function scaleOf({ viewBox, markerWidth, markerHeight, markerUnits }: SVGMarkerElement, line: Element): number {
  const isByLine = markerUnits.baseVal === SVGMarkerElement.SVG_MARKERUNITS_STROKEWIDTH;
  const unit = isByLine ? Number.parseFloat(getComputedStyle(line).strokeWidth) : 1;
  const { width, height } = viewBox.baseVal;
  // Without a view box there is nothing to fit, and only the unit scales.
  if (width * height === 0) return unit;
  return unit * Math.min(markerWidth.baseVal.value / width, markerHeight.baseVal.value / height);
}
