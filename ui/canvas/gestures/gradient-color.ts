/** What stands between the commas that are in no parentheses. */
export function splitTopLevelCommas(text: string): string[] {
  const parts: string[] = [];
  let depth = 0;
  let start = 0;
  for (let at = 0; at < text.length; at += 1) {
    if (text[at] === '(') depth += 1;
    else if (text[at] === ')') depth -= 1;
    else if (text[at] === ',' && depth === 0) {
      parts.push(text.slice(start, at).trim());
      start = at + 1;
    }
  }
  return [...parts, text.slice(start).trim()];
}

/** A position word or length, in pixels of the given extent. */
export function positionOffset(value: string | undefined, size: number): number {
  if (value === undefined || value === '' || value === 'center') return size / 2;
  if (value === 'top' || value === 'left') return 0;
  if (value === 'bottom' || value === 'right') return size;
  const number = Number.parseFloat(value);
  return value.endsWith('%') ? (number * size) / 100 : number;
}

export type GradientKind = 'linear' | 'radial' | 'conic';

/** Where a point of a box lies on a gradient: `t` is 0 at its start and 1 at its end, `extent` the pixels between. */
export function gradientPosition(
  kind: GradientKind,
  spec: string,
  x: number,
  y: number,
  width: number,
  height: number,
): { extent: number; t: number } {
  const angle = Number(/(-?[\d.]+)deg/.exec(spec)?.[1] ?? (kind === 'conic' ? 0 : 180));
  if (kind === 'linear') {
    const across = spec.includes('right') ? 1 : spec.includes('left') ? -1 : 0;
    const down = spec.includes('bottom') ? 1 : spec.includes('top') ? -1 : 0;
    // Towards a corner the middle line runs through the two others.
    const direction = across || down ? Math.atan2(across * height, -down * width) : (angle * Math.PI) / 180;
    const [sin, cos] = [Math.sin(direction), -Math.cos(direction)];
    const extent = Math.abs(sin * width) + Math.abs(cos * height);
    return { extent, t: 0.5 + ((x - width / 2) * sin + (y - height / 2) * cos) / extent };
  }
  const place = /\bat\s+(.*?)(?:\s+in\s|$)/.exec(spec)?.[1]?.split(/\s+/) ?? [];
  if (place[0] === 'top' || place[0] === 'bottom') place.reverse();
  const [first, second] = place.length === 1 && /top|bottom/.test(place[0] ?? '') ? ['center', place[0]] : place;
  const centre = { x: positionOffset(first, width), y: positionOffset(second, height) };
  if (kind === 'conic') {
    const turn = Math.atan2(x - centre.x, centre.y - y) / (2 * Math.PI);
    return { extent: 360, t: (((turn - angle / 360) % 1) + 1) % 1 };
  }
  const pick = spec.includes('closest') ? Math.min : Math.max;
  const side = { x: pick(centre.x, width - centre.x), y: pick(centre.y, height - centre.y) };
  const isSide = spec.includes('side');
  const sizes = spec.replace(/\bat\s.*/, '').match(/-?[\d.]+(?:px|%)/g) ?? [];
  const isCircle = spec.includes('circle') || sizes.length === 1;
  const circle = isSide ? pick(side.x, side.y) : Math.hypot(side.x, side.y);
  const stretch = isSide ? 1 : Math.SQRT2;
  const rx = sizes[0] ? positionOffset(sizes[0], width) : isCircle ? circle : side.x * stretch;
  const ry = isCircle ? rx : sizes[1] ? positionOffset(sizes[1], height) : side.y * stretch;
  return { extent: rx, t: Math.hypot((x - centre.x) / rx, (y - centre.y) / ry) };
}

interface Stop {
  readonly color: string;
  at: number | undefined;
}

/** The colour of a gradient under a point of the page, as CSS; nothing for what is no gradient. */
export function gradientColorAt(text: string, element: Element, clientX: number, clientY: number): string | undefined {
  const [, repeating, kind, inner = ''] =
    /^(repeating-)?(linear|radial|conic)-gradient\((.*)\)$/s.exec(text.trim()) ?? [];
  const parts = splitTopLevelCommas(inner);
  const spec = parts[0]?.includes('(') ? '' : (parts.shift() ?? '');
  const rect = element.getBoundingClientRect();
  if (!kind || rect.width * rect.height === 0) return undefined;
  const { offsetWidth: width, offsetHeight: height } =
    element instanceof HTMLElement ? element : { offsetWidth: rect.width, offsetHeight: rect.height };
  const x = ((clientX - rect.left) * width) / rect.width;
  const y = ((clientY - rect.top) * height) / rect.height;
  const { extent, t } = gradientPosition(kind as GradientKind, spec, x, y, width, height);
  if (!Number.isFinite(t) || !(extent > 0)) return undefined;
  const stops = parts
    .filter((part) => part.includes(')'))
    .map((part): Stop => {
      const end = part.lastIndexOf(')') + 1;
      const place = part.slice(end).trim().split(/\s+/)[0];
      return { color: part.slice(0, end), at: place ? positionOffset(place, extent) / extent : undefined };
    });
  const space = /\bin\s+([\w-]+)/.exec(spec)?.[1] ?? (/okl|lab|lch|\bcolor\(/.test(text) ? 'oklab' : 'srgb');
  return colorBetween(stops, t, repeating !== undefined, space);
}

function colorBetween(stops: Stop[], position: number, repeats: boolean, space: string): string | undefined {
  const [first, last] = [stops[0], stops.at(-1)];
  if (!first || !last || first === last) return undefined;
  const places = spread(stops);
  const [from = 0, to = 1] = [places[0], places.at(-1)];
  const period = to - from;
  const t = repeats && period > 0 ? position - Math.floor((position - from) / period) * period : position;
  if (t < from) return first.color;
  const next = places.findIndex((at, index) => index > 0 && at > t);
  const [a, b] = [stops[next - 1], stops[next]];
  const [start, end] = [places[next - 1], places[next]];
  if (!a || !b || start === undefined || end === undefined) return last.color;
  return `color-mix(in ${space}, ${a.color}, ${b.color} ${(100 * (t - start)) / (end - start)}%)`;
}

/** The places of all stops: none lies before an earlier one, and those without a place stand evenly between the others. */
function spread(stops: readonly Stop[]): number[] {
  const places = stops.map(({ at }) => at);
  places[0] ??= 0;
  places[places.length - 1] ??= 1;
  let known = 0;
  for (let index = 1; index < places.length; index += 1) {
    const at = places[index];
    if (at === undefined) continue;
    const start = places[known] ?? 0;
    const end = Math.max(at, start);
    for (let between = known + 1; between <= index; between += 1) {
      places[between] = start + ((end - start) * (between - known)) / (index - known);
    }
    known = index;
  }
  return places.map((at) => at ?? 0);
}
