import type { GlassBody, Size } from '../bubbles/bubble-shape';
import { type Curve, curvePoint } from '../stage/connection-curve';
import type { ControlBody, CreateView } from '../stage/scene';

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
  texels: readonly number[];
  /** Of the whole thread, 0 to 1. */
  start: number;
  end: number;
}
interface Tile {
  bodies: (readonly number[])[];
  threads: Stretch[];
  controls: (readonly number[])[];
}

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
  const tiles = new Map<number, Tile>();

  const within = (
    [left, top, right, bottom]: readonly [number, number, number, number],
    put: (tile: Tile, left: number, top: number) => void,
  ) => {
    const lastColumn = Math.min(columns - 1, Math.floor(right / TILE));
    const lastRow = Math.min(rows - 1, Math.floor(bottom / TILE));
    for (let row = Math.max(0, Math.floor(top / TILE)); row <= lastRow; row += 1) {
      for (let column = Math.max(0, Math.floor(left / TILE)); column <= lastColumn; column += 1) {
        const at = row * columns + column;
        let tile = tiles.get(at);
        if (!tile) tiles.set(at, (tile = { bodies: [], threads: [], controls: [] }));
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
    const texels = [
      x,
      y,
      cornerRadius * unit,
      strength * unit,
      Math.cos(angle),
      Math.sin(angle),
      halfWidth * unit,
      halfHeight * unit,
    ];
    const isRound = halfWidth === cornerRadius && halfHeight === cornerRadius;
    within([x - right, y - bottom, x + right, y + bottom], (tile, left, top) => {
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
    const texels = x.flatMap((value, power) => [value, y[power] ?? 0]);
    const curve = { from, first, second, to };
    const steps = Math.max(8, Math.min(64, Math.ceil(Math.hypot(to.x - from.x, to.y - from.y) / STRETCH)));
    let last = from;
    for (let step = 1; step <= steps; step += 1) {
      const point = curvePoint(curve, step / steps);
      const box = [
        Math.min(last.x, point.x) - margin,
        Math.min(last.y, point.y) - margin,
        Math.max(last.x, point.x) + margin,
        Math.max(last.y, point.y) + margin,
      ] as const;
      within(box, ({ threads }) => {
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

function writeTiles(tiles: ReadonlyMap<number, Tile>, columns: number, { width, height }: Size): TiledGlass {
  const vertices = new Float32Array(tiles.size * 36);
  const texels: number[] = [];
  let vertex = 0;
  for (const [index, tile] of tiles) {
    const bodies = tile.bodies.slice(-MOST.bodies);
    const threads = tile.threads.slice(-MOST.threads);
    const controls = tile.controls.slice(-MOST.controls);
    const list = [texels.length / 4, bodies.length, threads.length, controls.length];
    for (const body of bodies) texels.push(...body);
    for (const thread of threads) texels.push(...thread.texels, thread.start, thread.end, 0, 0);
    for (const control of controls) texels.push(...control);
    const left = (index % columns) * TILE;
    const top = Math.floor(index / columns) * TILE;
    const right = Math.min(width, left + TILE);
    const bottom = Math.min(height, top + TILE);
    for (const [x, y] of [
      [left, top],
      [right, top],
      [left, bottom],
      [left, bottom],
      [right, top],
      [right, bottom],
    ] as const) {
      vertices.set([x, y, ...list], vertex);
      vertex += 6;
    }
  }
  const rows = Math.max(1, Math.ceil(texels.length / 4 / TABLE_WIDTH));
  const table = new Float32Array(rows * TABLE_WIDTH * 4);
  table.set(texels);
  return { vertices, table, rows };
}
