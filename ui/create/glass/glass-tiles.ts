import type { GlassBody, Size } from '../scene/bubble-shape';
import { type Curve, curvePoint } from '../scene/connection-curve';
import type { ControlBody, CreateView } from '../scene/scene';

/** What one canvas shows, in units of its view. */
export interface GlassShapes {
  bodies: readonly GlassBody[];
  threads: readonly Curve[];
  controls: readonly ControlBody[];
}

/** Pixels. Large enough to be few, small enough to hold few shapes. */
const TILE = 32;
/** Texels in a row of the table of shapes. */
export const TABLE_WIDTH = 512;
/** What the shader looks at in one tile. Of more, the last ones count: they lie on top. */
export const MOST = { bodies: 64, threads: 64, controls: 8 };
/** Units around a shape that its shadow and its joins reach. */
const REACH = 28;
const THREAD_REACH = 34;
/** Pixels of a thread that are told to a tile at least. */
const STRETCH = 24;

interface Stretch {
  texels: Float32Array;
  /** Of the whole thread, 0 to 1. */
  start: number;
  end: number;
}
interface Tile {
  bodies: Float32Array[];
  threads: Stretch[];
  controls: Float32Array[];
}
/** Numbers that the shader reads of a body and of a stretch of thread, four in each texel. */
const BODY = 8;
const THREAD = 12;
/** Numbers of a corner of a tile, and of all of them. */
const CORNER = 6;
const TILE_CORNERS = 6 * CORNER;

export interface TiledGlass {
  /** Two triangles for each tile that has anything: x, y and where its shapes stand in the table, and how many. */
  vertices: Float32Array;
  table: Float32Array;
  rows: number;
}

/** Sorts the shapes into tiles, so that each pixel has to ask the few near it. Empty tiles are not drawn. */
export function tileGlass({ width, height }: Size, view: CreateView, shapes: GlassShapes): TiledGlass {
  const unit = view.scale;
  const columns = Math.ceil(width / TILE);
  const rows = Math.ceil(height / TILE);
  const tiles: (Tile | undefined)[] = Array.from({ length: columns * rows });

  const within = (
    left: number,
    top: number,
    right: number,
    bottom: number,
    put: (tile: Tile, left: number, top: number) => void,
  ) => {
    const lastColumn = Math.min(columns - 1, Math.floor(right / TILE));
    const lastRow = Math.min(rows - 1, Math.floor(bottom / TILE));
    for (let row = Math.max(0, Math.floor(top / TILE)); row <= lastRow; row += 1) {
      for (let column = Math.max(0, Math.floor(left / TILE)); column <= lastColumn; column += 1) {
        const at = row * columns + column;
        const tile = (tiles[at] ??= { bodies: [], threads: [], controls: [] });
        put(tile, column * TILE, row * TILE);
      }
    }
  };

  const addBody = (kind: 'bodies' | 'controls', body: GlassBody) => {
    const x = view.x + body.x * unit;
    const y = view.y + body.y * unit;
    const { angle, strength, halfWidth, halfHeight, cornerRadius } = body;
    const reach = (REACH + strength) * unit;
    const right = halfWidth * unit + reach;
    const bottom = halfHeight * unit + reach;
    if (x + right < 0 || y + bottom < 0 || x - right > width || y - bottom > height) return;
    const texels = Float32Array.of(
      x,
      y,
      cornerRadius * unit,
      strength * unit,
      Math.cos(angle),
      Math.sin(angle),
      halfWidth * unit,
      halfHeight * unit,
    );
    const isRound = halfWidth === cornerRadius && halfHeight === cornerRadius;
    within(x - right, y - bottom, x + right, y + bottom, (tile, left, top) => {
      const besideX = Math.max(left - x, 0, x - left - TILE);
      const besideY = Math.max(top - y, 0, y - top - TILE);
      if (!isRound || besideX * besideX + besideY * besideY < right * right) tile[kind].push(texels);
    });
  };

  const addThread = (world: Curve) => {
    const place = ({ x, y }: { x: number; y: number }) => ({ x: view.x + x * unit, y: view.y + y * unit });
    const [from, first, second, to] = [place(world.from), place(world.first), place(world.second), place(world.to)];
    const margin = THREAD_REACH * unit;
    const isBeside = (axis: 'x' | 'y', size: number) => {
      const [a, b, c, d] = [from[axis], first[axis], second[axis], to[axis]];
      return Math.max(a, b, c, d) + margin < 0 || Math.min(a, b, c, d) - margin > size;
    };
    if (isBeside('x', width) || isBeside('y', height)) return;
    // The curve as ((a t + b) t + c) t + d.
    const powers = (a: number, b: number, c: number, d: number) => [
      d - a + 3 * (b - c),
      3 * (a - 2 * b + c),
      3 * (b - a),
      a,
    ];
    const x = powers(from.x, first.x, second.x, to.x);
    const y = powers(from.y, first.y, second.y, to.y);
    const texels = Float32Array.from({ length: 8 }, (_, at) => (at % 2 ? y : x)[at >> 1] ?? 0);
    const curve = { from, first, second, to };
    const steps = Math.max(8, Math.min(64, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / STRETCH)));
    let last = from;
    for (let step = 1; step <= steps; step += 1) {
      const point = curvePoint(curve, step / steps);
      const [left, right] = [Math.min(last.x, point.x) - margin, Math.max(last.x, point.x) + margin];
      const [top, bottom] = [Math.min(last.y, point.y) - margin, Math.max(last.y, point.y) + margin];
      within(left, top, right, bottom, ({ threads }) => {
        const known = threads.at(-1);
        if (known?.texels === texels) known.end = step / steps;
        else threads.push({ texels, start: (step - 1) / steps, end: step / steps });
      });
      last = point;
    }
  };

  for (const body of shapes.bodies) addBody('bodies', body);
  for (const curve of shapes.threads) addThread(curve);
  for (const { x, y, halfWidth, halfHeight } of shapes.controls) {
    const cornerRadius = Math.min(halfWidth, halfHeight);
    addBody('controls', { x, y, halfWidth, halfHeight, cornerRadius, angle: 0, strength: 0 });
  }
  return writeTiles(tiles, columns, { width, height });
}

function writeTiles(tiles: readonly (Tile | undefined)[], columns: number, { width, height }: Size): TiledGlass {
  let count = 0;
  let numbers = 0;
  for (const tile of tiles) {
    if (!tile) continue;
    for (const kind of ['bodies', 'threads', 'controls'] as const) {
      const beyond = tile[kind].length - MOST[kind];
      if (beyond > 0) tile[kind].splice(0, beyond);
    }
    count += 1;
    numbers += (tile.bodies.length + tile.controls.length) * BODY + tile.threads.length * THREAD;
  }
  const rows = Math.max(1, Math.ceil(numbers / 4 / TABLE_WIDTH));
  const table = new Float32Array(rows * TABLE_WIDTH * 4);
  const vertices = new Float32Array(count * TILE_CORNERS);
  let written = 0;
  let vertex = 0;
  for (const [index, tile] of tiles.entries()) {
    if (!tile) continue;
    const { bodies, threads, controls } = tile;
    const left = (index % columns) * TILE;
    const top = Math.floor(index / columns) * TILE;
    for (let corner = 0; corner < 6; corner += 1) {
      // Two triangles that share the corners 1 and 2.
      const isRight = corner === 1 || corner >= 4;
      const isBottom = corner === 2 || corner === 3 || corner === 5;
      vertices[vertex] = isRight ? Math.min(width, left + TILE) : left;
      vertices[vertex + 1] = isBottom ? Math.min(height, top + TILE) : top;
      vertices[vertex + 2] = written / 4;
      vertices[vertex + 3] = bodies.length;
      vertices[vertex + 4] = threads.length;
      vertices[vertex + 5] = controls.length;
      vertex += CORNER;
    }
    for (const body of bodies) {
      table.set(body, written);
      written += BODY;
    }
    for (const { texels, start, end } of threads) {
      table.set(texels, written);
      table[written + 8] = start;
      table[written + 9] = end;
      written += THREAD;
    }
    for (const control of controls) {
      table.set(control, written);
      written += BODY;
    }
  }
  return { vertices, table, rows };
}
