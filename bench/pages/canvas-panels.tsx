import { canvasBridge } from '@varnok/canvas/testing/canvas-bridge';
import { bridge, raise } from '@varnok/shell/testing/stub-bridge';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import '@varnok/shell/kit/kit.css';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { benchDocument } from './canvas-document';
import { frames, workOf } from './moments';

const SECTIONS = 20;

const doc = benchDocument();
const shell = canvasBridge(doc);

// The page takes its bridge when it is loaded.
const { CanvasView } = await import('@varnok/canvas/canvas-view');
const { EMPTY_CANVAS } = await import('@varnok/canvas/state/canvas-state');

let shown: { root: Root; main: HTMLElement } | undefined;

async function close() {
  shown?.root.unmount();
  shown?.main.remove();
  shown = undefined;
  await frames(20);
}

const render = (wantedIds?: readonly string[]) =>
  shown?.root.render(
    <CanvasView
      folder="/bench"
      canvasId={doc.id}
      active
      working
      sessionId="ses_1"
      agents={[]}
      expanded={false}
      wantedIds={wantedIds}
      onRenameTab={() => undefined}
    />,
  );

/** Opens the canvas anew, with layers and style beside it or without, until it is painted. */
async function open(hasDock: boolean) {
  Object.assign(EMPTY_CANVAS, { dockOpen: hasDock });
  const main = document.body.appendChild(document.createElement('main'));
  main.style.cssText = 'display: flex; height: 100vh';
  const root = createRoot(main);
  shown = { root, main };
  render();
  while (!document.querySelector('[data-frame-id="f39"]')) await frames(1);
  await frames(20);
}

const layerIds = doc.pages.flatMap((page) => [
  ...page.frames.flatMap(({ children }) => children.map(({ id }) => id)),
  ...(page.layers ?? []).map(({ id }) => id),
]);
// At once, so that all of its work is measured.
const select = (ids: readonly string[]) => flushSync(() => render([...ids]));

/** Has the view show all layers, with none selected and nothing measured. */
async function prepareSelection() {
  select(layerIds);
  await frames(5);
  for (const _ of [1, 2]) window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  shell.agent((engine, meta) => engine.editLayers([{ layerId: 'l0', rename: `l0 ${engine.revision}` }], meta));
  await frames(20);
}

/** Done when all layers are shown as selected. */
const selectAll = () => workOf(() => select(layerIds));

/** Work of the page for each move of the pointer over the designs. */
async function movePointer(count: number): Promise<number[]> {
  const { left = 0, top = 0 } = document.querySelector('.cv-stage')?.getBoundingClientRect() ?? {};
  const times: number[] = [];
  for (let at = 0; at < count; at += 1) {
    const [clientX, clientY] = [left + 60 + ((at * 7) % 500), top + 120 + (at % 200)];
    const move = new PointerEvent('pointermove', { clientX, clientY, bubbles: true, composed: true });
    times.push(await workOf(() => document.elementFromPoint(clientX, clientY)?.dispatchEvent(move)));
  }
  return times;
}

/** Work of the page for each piece of an agent's write of this many characters, and for no piece in between. */
async function streamWrite(characters: number, count: number): Promise<{ pieces: number[]; idle: number[] }> {
  const html = `<div class="card"><h2>Soup</h2><p>${'Lentils and lemon, with bread. '.repeat(8)}</p></div>`;
  const size = characters / SECTIONS;
  const sections = Array.from({ length: SECTIONS }, (_, at) => ({
    id: `s${at}`,
    html: html.repeat(Math.ceil(size / html.length)),
    css: '.card { padding: 8px }',
  }));
  const text = JSON.stringify({ canvas_id: doc.id, frame_id: 'f0', sections });
  const step = Math.ceil(text.length / count);
  const call = { toolName: 'canvas_write_sections', sessionID: 'ses_1', callID: 'call_1', assistantMessageID: 'msg_1' };
  const [pieces, idle]: [number[], number[]] = [[], []];
  for (let at = 0; at < text.length; at += step) {
    const delta = text.slice(at, at + step);
    idle.push(await workOf(() => undefined));
    pieces.push(await workOf(() => raise(bridge.canvas.onToolDelta, { ...call, phase: 'streaming', delta })));
  }
  return { pieces, idle };
}

const bench = { open, close, prepareSelection, selectAll, movePointer, streamWrite };
export type CanvasPanelsBench = typeof bench;
Object.assign(window, { bench });
