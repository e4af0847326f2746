import type { Size } from '../scene/bubble-shape';
import type { CreateView } from '../scene/scene';
import { type GlassShapes, TABLE_WIDTH, tileGlass } from './glass-tiles';
import { glassFragmentShader, glassVertexShader } from './shaders';

/** Units between the dots of the ground; the page draws them as well. */
export const gridSpacing = 24;
/** Units from the edge in which the glass is curved. */
const BEZEL = 19;
const MOST_PIXELS = 4096;

export interface GlassFrame {
  /** CSS pixels. */
  size: Size;
  view: CreateView;
  /** Where the ground's dots lie. */
  grid: CreateView;
  light: boolean;
  /** With half as many pixels in each direction: for what moves where graphics are slow. */
  isCoarse: boolean;
  /** From 0 to 1: how calm the inside is, for glass that carries text. */
  frost: number;
  shapes: GlassShapes;
}

export interface GlassRenderer {
  draw: (frame: GlassFrame) => void;
  dispose: () => void;
}

/** Draws on this canvas, or nothing where the graphics can't do it. */
export function createGlassRenderer(canvas: HTMLCanvasElement): GlassRenderer | undefined {
  const gl = canvas.getContext('webgl', { alpha: true, premultipliedAlpha: false, antialias: false });
  if (!gl?.getExtension('OES_texture_float')) return undefined;
  const program = linkedProgram(gl);
  if (!program) return undefined;
  gl.useProgram(program);

  const buffer = gl.createBuffer();
  gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
  for (const [name, size, offset] of [
    ['corner', 2, 0],
    ['list', 4, 8],
  ] as const) {
    const attribute = gl.getAttribLocation(program, name);
    gl.enableVertexAttribArray(attribute);
    gl.vertexAttribPointer(attribute, size, gl.FLOAT, false, 24, offset);
  }
  const table = gl.createTexture();
  gl.bindTexture(gl.TEXTURE_2D, table);
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER]) {
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.NEAREST);
  }
  for (const side of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) gl.texParameteri(gl.TEXTURE_2D, side, gl.CLAMP_TO_EDGE);

  const places = new Map<string, WebGLUniformLocation | null>();
  const set = (name: string, ...values: [number] | [number, number]) => {
    if (!places.has(name)) places.set(name, gl.getUniformLocation(program, name));
    const place = places.get(name) ?? null;
    if (values.length === 2) gl.uniform2f(place, ...values);
    else gl.uniform1f(place, ...values);
  };

  return {
    draw({ size, view, grid, light, isCoarse, frost, shapes }) {
      const { width, height } = size;
      if (gl.isContextLost() || width === 0 || height === 0) return;
      const ratio = Math.min(devicePixelRatio, 2, MOST_PIXELS / width, MOST_PIXELS / height) / (isCoarse ? 2 : 1);
      const pixelWidth = Math.max(1, Math.round(width * ratio));
      const pixelHeight = Math.max(1, Math.round(height * ratio));
      if (canvas.width !== pixelWidth) canvas.width = pixelWidth;
      if (canvas.height !== pixelHeight) canvas.height = pixelHeight;
      gl.viewport(0, 0, pixelWidth, pixelHeight);
      // A canvas shows nothing new unless something is drawn; clearing counts.
      gl.clear(gl.COLOR_BUFFER_BIT);
      const tiled = tileGlass(size, view, shapes);
      if (tiled.vertices.length === 0) return;

      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, TABLE_WIDTH, tiled.rows, 0, gl.RGBA, gl.FLOAT, tiled.table);
      gl.bufferData(gl.ARRAY_BUFFER, tiled.vertices, gl.DYNAMIC_DRAW);
      const ground = light ? 0.97 : 0.106;
      set('size', width, height);
      set('pixels', pixelWidth, pixelHeight);
      set('tableRows', tiled.rows);
      set('grid', grid.x, grid.y);
      set('spacing', gridSpacing * grid.scale);
      set('unit', view.scale);
      set('bezel', BEZEL * view.scale);
      set('ground', ground);
      set('dots', ground * 0.82 + (light ? 0.07 : 0.18));
      set('frost', frost);
      gl.drawArrays(gl.TRIANGLES, 0, tiled.vertices.length / 6);
    },
    dispose() {
      gl.deleteBuffer(buffer);
      gl.deleteTexture(table);
      gl.deleteProgram(program);
    },
  };
}

function linkedProgram(gl: WebGLRenderingContext): WebGLProgram | undefined {
  const program = gl.createProgram();
  for (const [kind, source] of [
    [gl.VERTEX_SHADER, glassVertexShader],
    [gl.FRAGMENT_SHADER, glassFragmentShader],
  ] as const) {
    const shader = gl.createShader(kind);
    if (!shader) return undefined;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
    gl.deleteShader(shader);
  }
  gl.linkProgram(program);
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program;
  gl.deleteProgram(program);
  return undefined;
}
