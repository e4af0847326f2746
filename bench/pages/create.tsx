/*
 * Mounts the create canvas on a made-up session of sixty bubbles and puts functions on the window
 * that time how it opens, rests, follows the pointer and draws its glass. The graph is made once,
 * when the page loads; `open` first replaces `fetch`, so that the session reaches the canvas like
 * an answer from the network, and then renders. `commits`, `glassDraws` and `polls` are shared
 * counters that are never set back, so the measurements work with differences. `openBare` and
 * `measureGlass` draw a plain ground of dots as a yardstick.
 */
import '@varnok/shell/testing/stub-bridge';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import '@varnok/shell/kit/kit.css';
import { CreateCanvas } from '@varnok/create/create-canvas';
import { createGlassRenderer } from '@varnok/create/glass/glass-renderer';
import { centreOf } from '@varnok/create/graph/graph-records';
import { roundBody } from '@varnok/create/scene/bubble-shape';
import { threadCurve } from '@varnok/create/scene/connection-curve';
import type { CreateEdge, CreateNode, CreateRun, CreateSession } from '@varnok/desktop/shared/service-records';
import { LayoutContext } from '@varnok/shell/layout/layout-context';
import { createRoot } from 'react-dom/client';
import { frames, soon } from './moments';

const COLUMNS = 10;
const BUBBLES = 60;
/** Pixels of the small pictures that stand for results of any size. */
const PICTURE = { width: 1067, height: 800 };
const STAGE = { width: 1280, height: 760 };

/** Sixty bubbles in rows, every fourth an instruction, with 78 threads among them; the one in the middle has ten. */
function graph() {
  // Bubble 25 stands in column 5 of row 2, so x = 5 * 260 - 1300 = 0 and y = 2 * 220 - 660 = -220;
  // 25 % 4 is 1, which makes it an image with the key k25.
  const nodes: CreateNode[] = Array.from({ length: BUBBLES }, (_, at) => ({
    id: `n${at}`,
    x: (at % COLUMNS) * 260 - 1300,
    y: Math.floor(at / COLUMNS) * 220 - 660,
    ...(at % 4 === 0
      ? { kind: 'instruction', prompt: `A harbour in the morning, seen from boat ${at}, with calm water.` }
      : { kind: 'image', key: `k${at}` }),
  }));
  // Keyed by both ends, so that connecting a pair twice leaves one thread and `size` counts
  // distinct ones.
  const edges = new Map<string, CreateEdge>();
  const connect = (from: number, to: number) => edges.set(`${from}:${to}`, { from: `n${from}`, to: `n${to}` });
  for (let at = 0; at < BUBBLES; at += 1) if (at % COLUMNS < COLUMNS - 1) connect(at, at + 1);
  for (const to of [2, 3, 5, 6, 12, 17, 42, 47]) connect(25, to);
  // The rows gave 6 * 9 = 54 threads and the fan from bubble 25 another 8, so 16 diagonals, from 0
  // to 11 up to 15 to 26, fill the graph to 78.
  for (let at = 0; edges.size < 78; at += 1) connect(at, at + COLUMNS + 1);
  const runs: CreateRun[] = nodes.flatMap(({ key }) =>
    key ? [{ key, status: 'completed', result: { kind: 'generated', id: key } }] : [],
  );
  return { nodes, edges: [...edges.values()], runs };
}

const { nodes, edges, runs } = graph();
const session: CreateSession = {
  id: 'session',
  title: 'Harbour',
  updated_at: '2027-01-01T00:00:00Z',
  revision: 1,
  graph: { nodes, edges },
  runs,
};

let polls = 0;
let arrived = 0;
async function answerRequests() {
  const drawing = new OffscreenCanvas(PICTURE.width, PICTURE.height);
  const context = drawing.getContext('2d');
  for (let at = 0; context && at < 400; at += 1) {
    context.fillStyle = `hsl(${at * 7} 50% 50%)`;
    context.fillRect((at * 97) % PICTURE.width, (at * 61) % PICTURE.height, 200, 140);
  }
  // Encoded once and shared, while each request gets a `Response` of its own, because a body can
  // be read just once.
  const picture = await drawing.convertToBlob({ type: 'image/webp' });
  window.fetch = async (input) => {
    const address = String(input);
    if (address.includes('/api/chat/files/')) return new Response(picture);
    if (address.endsWith('/api/chat/create')) {
      const { id, title, updated_at } = session;
      return Response.json({ sessions: [{ id, title, updated_at }], image: true, video: true });
    }
    if (!address.endsWith('/session')) return Response.json({});
    const answer = Response.json(session);
    polls += 1;
    // Taken after the session has been turned into JSON, so that this work is not counted; later
    // polls keep the first time.
    arrived ||= performance.now();
    return answer;
  };
}

/** Every time that React changed anything. */
let commits = 0;
let glassDraws = 0;
/**
 * Patched on the prototype, this counts the draws of every WebGL 1 context on the page, those of
 * the dots included.
 */
const draw = WebGLRenderingContext.prototype.drawArrays;
WebGLRenderingContext.prototype.drawArrays = function drawArrays(...values) {
  glassDraws += 1;
  draw.apply(this, values);
};

/** Opens the session; milliseconds until its first bubbles and all are on screen, and the longest standstill. */
async function open() {
  // Has to finish before the render, or the first requests of the canvas would go to the real
  // `fetch`.
  await answerRequests();
  let longest = 0;
  // Long tasks are those of more than 50 ms; without one, `longest` stays 0.
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
  }).observe({ type: 'longtask' });
  const nothing = () => undefined;
  const layout = { visible: false, leaving: false, navigate: nothing, switchProduct: nothing, created: nothing };
  createRoot(document.getElementById('root') ?? document.body).render(
    <LayoutContext value={layout}>
      <CreateCanvas wendle userId="ada" name="Ada" image={null} />
    </LayoutContext>,
  );
  const sinceData = async (bubbles: number) => {
    while (document.querySelectorAll('[data-bubble]').length < bubbles) await frames(1);
    await soon();
    return performance.now() - arrived;
  };
  const first = await sinceData(1);
  const shown = await sinceData(BUBBLES);
  // Holds for an empty list too, so it is asked after all the bubbles are there.
  const isPainted = () =>
    [...document.querySelectorAll<HTMLElement>('.create-photo-surface')].every(({ style }) => style.width !== '');
  while (!isPainted()) await frames(1);
  await frames(30);
  return { first, shown, longest };
}

/** What happens while nobody does anything and ten answers bring nothing new. */
async function rest() {
  const before = { commits, glassDraws, polls };
  while (polls < before.polls + 10) await new Promise((resolve) => setTimeout(resolve, 200));
  return { commits: commits - before.commits, glassDraws: glassDraws - before.glassDraws };
}

/** Collects the milliseconds of script in each frame in which the pointer moves. */
function watchMoves() {
  const times: number[] = [];
  const before = commits;
  let from = 0;
  // Capturing on the window runs before handlers further down the page, so their work falls within
  // the measured time.
  window.addEventListener('pointermove', () => (from = performance.now()), { capture: true });
  // Asked for last, it is called after all else that the move brought about.
  window.addEventListener('pointermove', () => {
    requestAnimationFrame(() => times.push(performance.now() - from));
  });
  return () => ({ times, commits: commits - before });
}

/**
 * Cells of 24 pixels, counted from the top although `gl_FragCoord` counts from the bottom. A pixel
 * at 12.5, 12.5 is .71 from the middle of its cell and gets the full .267; its neighbour at 13.5
 * is 1.58 away, beyond 1.3, and gets the ground's .106.
 */
const DOTS = `precision highp float;
uniform vec2 size;
void main() {
  vec2 cell = mod(vec2(gl_FragCoord.x, size.y - gl_FragCoord.y), 24.) - 12.;
  gl_FragColor = vec4(vec3(mix(.106, .267, 1. - smoothstep(.85, 1.3, length(cell)))), 1.);
}`;

const makeCanvas = () => Object.assign(document.createElement('canvas'), STAGE);

/** Answers what draws the dots. */
function prepareDots(canvas: HTMLCanvasElement): () => void {
  const gl = canvas.getContext('webgl', { antialias: false });
  if (!gl) throw new Error('No WebGL');
  const program = gl.createProgram();
  for (const [kind, source] of [
    [gl.VERTEX_SHADER, 'attribute vec2 p; void main() { gl_Position = vec4(p, 0., 1.); }'],
    [gl.FRAGMENT_SHADER, DOTS],
  ] as const) {
    const shader = gl.createShader(kind);
    if (!shader) throw new Error('No shader');
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  // One triangle that reaches past the edges covers the whole view from -1 to 1, so three corners
  // are enough.
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
  gl.enableVertexAttribArray(0);
  gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0);
  gl.uniform2f(gl.getUniformLocation(program, 'size'), STAGE.width, STAGE.height);
  // Setting up stays outside this function, so repeated calls time nothing but the draw.
  return () => gl.drawArrays(gl.TRIANGLES, 0, 3);
}

/** Milliseconds until a bare page has set up WebGL and shows a ground of dots with as many plain texts on it. */
async function openBare(): Promise<number> {
  const from = performance.now();
  const canvas = makeCanvas();
  const sheet = document.createElement('div');
  sheet.style.cssText = 'position: fixed; inset: 0; z-index: 9999';
  sheet.append(canvas, ...nodes.map(({ id }) => Object.assign(document.createElement('p'), { textContent: id })));
  document.body.append(sheet);
  prepareDots(canvas)();
  await frames(1);
  await soon();
  const time = performance.now() - from;
  sheet.remove();
  // Asking again returns the context that the canvas already has. Giving it up at once matters
  // because browsers limit how many may live, and collection may come late.
  canvas.getContext('webgl')?.getExtension('WEBGL_lose_context')?.loseContext();
  return time;
}

/** Milliseconds of a frame of all the glass, and of one that only draws the dots of the same stage. */
function measureGlass(count: number) {
  const [glass, plain] = [makeCanvas(), makeCanvas()];
  const renderer = createGlassRenderer(glass);
  if (!renderer) throw new Error('No WebGL');
  const drawDots = prepareDots(plain);
  const centres = new Map(nodes.map((node) => [node.id, centreOf(node)]));
  const view = { x: STAGE.width / 2, y: STAGE.height / 2, scale: 0.48 };
  const shapes = {
    bodies: [...centres.values()].map((centre) => roundBody(centre)),
    threads: edges.flatMap(({ from, to }) => {
      const [source, target] = [centres.get(from), centres.get(to)];
      return source && target ? [threadCurve(source, target, false)] : [];
    }),
    controls: [],
  };
  /** Reading a pixel waits until everything is drawn. */
  const timed = (canvas: HTMLCanvasElement, work: () => void) => {
    const from = performance.now();
    work();
    // The pixel itself is thrown away. A canvas that holds another kind of context answers null
    // here, and then nothing waits for the drawing.
    canvas.getContext('webgl')?.readPixels(0, 0, 1, 1, 6408, 5121, new Uint8Array(4));
    return performance.now() - from;
  };
  const times = { glass: [] as number[], dots: [] as number[] };
  // Glass and dots take turns, so that a slow spell of the machine touches both.
  for (let at = 0; at < count; at += 1) {
    times.glass.push(
      timed(glass, () =>
        renderer.draw({ size: STAGE, view, grid: view, light: false, isCoarse: false, frost: 0, shapes }),
      ),
    );
    times.dots.push(timed(plain, drawDots));
  }
  return times;
}

const createBench = {
  open,
  openBare,
  rest,
  watchMoves,
  measureGlass,
  // The one place where `commits` grows: unless it is called on each change, `rest` and
  // `watchMoves` report 0.
  committed: () => {
    commits += 1;
  },
};
export type CreateBench = typeof createBench;

Object.assign(window, { createBench });
