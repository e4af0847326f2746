/*
 * Mounts the canvas view in a real browser over a stubbed desktop bridge, raises the events the
 * desktop would send, and checks what appears: half-arrived sections, agents' pointers and the
 * state of variants. A test first sets up `canvasBridge`, then calls `show`, and only then raises
 * events, as the view has to be mounted to hear them. `root` is shared: the first `show` of a test
 * creates it, later ones render into it again, and `afterEach` drops it.
 */
import '@varnok/shell/testing/set-up';
import type { CanvasDocument } from '@varnok/canvas-core/interface';
import type { CanvasToolDelta } from '@varnok/desktop/shared/code-protocol';
import { bridge, raise } from '@varnok/shell/testing/stub-bridge';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { CanvasView } from '../canvas-view';
import type { CanvasViewProps } from '../state/canvas-state';
import { canvasBridge } from '../testing/canvas-bridge';

let root: Root | undefined;
// Without the reset to undefined, the next `show` would render into a container that is no longer
// in the body.
afterEach(() => {
  root?.unmount();
  root = undefined;
  document.body.replaceChildren();
});

/**
 * 300 wide at x 0 and x 400, so the two frames never overlap and a pointer's position tells which
 * one it is at.
 */
const frame = (id: string, x: number) => ({ id, name: id, x, y: 0, width: 300, height: 400, children: [] });
const DOC = {
  id: 'cvs_1',
  name: 'Menu',
  revision: 1,
  tokens: {},
  pages: [{ id: 'page_1', name: 'Page 1', frames: [frame('frm_menu', 0), frame('frm_order', 400)] }],
} as unknown as CanvasDocument;

/**
 * Both the main session and the subagent count as working here, so no preview or pointer is
 * dropped until a test says so.
 */
const PROPS: CanvasViewProps = {
  folder: '/shop',
  canvasId: 'cvs_1',
  active: true,
  working: true,
  sessionId: 'ses_main',
  agents: [{ id: 'ses_owl', title: 'Check the contrast', running: true }],
  expanded: false,
  onRenameTab: () => undefined,
};

/**
 * Renders again into the same root, so the view keeps its state when called twice. Changes are
 * laid over `PROPS`, not over those of the call before. It returns once both frames of `DOC` are
 * in the page.
 */
async function show(change: Partial<CanvasViewProps> = {}) {
  if (!root) {
    const place = document.body.appendChild(document.createElement('div'));
    place.style.cssText = 'width: 1000px; height: 600px; display: flex';
    root = createRoot(place);
  }
  root.render(<CanvasView {...PROPS} {...change} />);
  await expect.poll(() => document.querySelectorAll('.cv-frame-wrap')).toHaveLength(2);
}

/**
 * Pieces share one call id, so that successive calls add to one and the same JSON text.
 */
const write = (delta: string, more: Partial<CanvasToolDelta> = {}) =>
  raise(bridge.canvas.onToolDelta, {
    toolName: 'canvas_write_sections',
    sessionID: 'ses_owl',
    callID: 'call_1',
    assistantMessageID: 'msg_1',
    phase: 'streaming',
    delta,
    ...more,
  });
const frameElement = (id: string) => document.querySelector<HTMLElement>(`.cv-frame-wrap[data-frame-id="${id}"]`);
/**
 * The preview lives in a shadow root, which `document.querySelector` can't look into. Undefined as
 * soon as the stratum is gone.
 */
const provisional = () => frameElement('frm_menu')?.querySelector('.cv-provisional-stratum')?.shadowRoot;
const cursor = (agent: string) => document.querySelector<HTMLElement>(`.cv-agent-cursor[data-agent="${agent}"]`);

test('finished parts of a write are seen before the rest has come, with the agent’s pointer at them', async () => {
  const shell = canvasBridge(DOC);
  await show();
  await userEvent.click(page.getByRole('region', { name: 'Menu' }).getByText('frm_menu'));
  await expect.poll(() => document.querySelector('.cv-select-box')).not.toBeNull();

  // The text stops behind the first section's brace, with list and object still open: a section is
  // drawn once its own object is complete.
  write('{"canvas_id": "cvs_1", "frame_id": "frm_menu", "sections": [{"id": "head", "html": "<h1>Soups</h1>"}');
  await expect.element(page.getByText('Drawing 1 section')).toBeVisible();
  expect(provisional()?.querySelector('h1')?.textContent).toBe('Soups');
  // The element is kept to be compared by identity below: further pieces must add to the preview,
  // not build the heading anew.
  const first = provisional()?.querySelector('h1');
  // It can be watched, not grabbed.
  expect(document.querySelector('.cv-select-box')).toBeNull();
  await expect.poll(() => cursor('ses_owl')?.style.opacity).toBe('1');

  // Breaks off inside the HTML string, so the second section isn't complete and nothing drawn may
  // change.
  write(', {"id": "list", "html": "<p>Lentil');
  expect(provisional()?.querySelector('h1')).toBe(first);
  write(' soup</p>"}]}');
  await expect.element(page.getByText('Drawing 2 sections')).toBeVisible();

  // The document changes before the write is reported as settled. Then the preview has to go, and
  // the selection box, hidden while the frame was being drawn, has to return.
  shell.agent((engine, meta) => engine.editLayers([{ layerId: 'frm_menu', rename: 'Soups of the day' }], meta));
  raise(bridge.canvas.onWriteSettled, {
    projectDir: '/shop',
    canvasId: 'cvs_1',
    frameId: 'frm_menu',
    agentId: 'ses_owl',
    ok: true,
  });
  await expect.poll(() => provisional()).toBeUndefined();
  await expect.poll(() => document.querySelector('.cv-select-box')).not.toBeNull();
  // Comes after the write was settled, and must not bring the drawing state back.
  write('', { phase: 'ended' });
  expect(frameElement('frm_menu')?.dataset.drawing).toBeUndefined();
});

test('pointers go where agents are, tell whose they are, and go with them', async () => {
  canvasBridge(DOC);
  await show();
  // The first target is no layer of the document, so the pointer has to pass over it to the one
  // that exists.
  const arrive = (agentId: string, target: string) =>
    raise(bridge.canvas.onPresence, {
      canvasId: 'cvs_1',
      revision: 1,
      agentId,
      action: 'edit',
      targetIds: ['gone', target],
    });
  arrive('ses_owl', 'frm_order');
  arrive('primary', 'frm_menu');
  // The frame begins at 400, 0 and measures 300 by 400: 400 + min(225, 28) = 428, and 0 + min(200,
  // 2) = 2.
  await expect.poll(() => cursor('ses_owl')?.style.translate).toBe('428px 2px');
  const arrow = cursor('ses_owl')?.querySelector('svg');
  expect(cursor('primary')?.querySelector('span')).toBeNull();
  await expect.element(page.getByText('Check the contrast')).not.toBeVisible();
  // The mouse event goes to the stage, at a place 4 pixels inside the arrow's box: the title shows
  // when the mouse comes to the pointer, though the pointer isn't the event's target.
  const { left = 0, top = 0 } = arrow?.getBoundingClientRect() ?? {};
  document
    .querySelector('.cv-stage')
    ?.dispatchEvent(new PointerEvent('pointermove', { clientX: left + 4, clientY: top + 4, bubbles: true }));
  await expect.element(page.getByText('Check the contrast')).toBeVisible();

  // The agent is still listed but no longer runs, which is enough to remove its pointer. `working`
  // stays true, so the primary one remains.
  await show({ agents: [{ id: 'ses_owl', title: 'Check the contrast', running: false }] });
  await expect.poll(() => cursor('ses_owl')).toBeNull();
  expect(cursor('primary')).not.toBeNull();
  await show({ working: false, agents: [] });
  await expect.poll(() => cursor('primary')).toBeNull();
});

test('alternatives can be stopped and drawn again, and a waiting layout check be retried', async () => {
  canvasBridge(DOC);
  const asked: unknown[] = [];
  bridge.canvas.controlVariants = async (...[, , id, action, target]) => {
    asked.push([id, action, target]);
  };
  // Records the call and then rejects, so that the way of an error into the notice is tried as
  // well.
  bridge.canvas.retryReview = async (...args) => {
    asked.push(args);
    throw new Error('The canvas has changed. Read the updated selection.');
  };
  await show();
  const item = (frameId: string, status: string) => ({ frameId, name: frameId, direction: 'Calm', status, attempt: 1 });
  const batch = (...items: object[]) =>
    raise(bridge.canvas.onVariantBatch, { batchId: 'bat_1', canvasId: 'cvs_1', items } as never);
  batch(item('frm_menu', 'drawing'), item('frm_order', 'queued'));
  await userEvent.click(page.getByRole('button', { name: '2 variants 1 drawing' }));
  await userEvent.click(page.getByRole('button', { name: 'Stop all' }));
  // "Stop all" has closed the popover, so the pill is clicked again. With nothing drawing or
  // queued any more, the retry button is enabled.
  batch(item('frm_menu', 'stopped'), item('frm_order', 'ready'));
  await userEvent.click(page.getByRole('button', { name: '2 variants stopped' }));
  await userEvent.click(page.getByRole('button', { name: 'Retry frm_menu' }));
  // Stopping names no target, as it is meant for the whole batch; a retry names its frame.
  expect(asked).toEqual([
    ['bat_1', 'stop', undefined],
    ['bat_1', 'retry', 'frm_menu'],
  ]);

  // Only a batch that is ready throughout makes room for the layout check, and the check is
  // offered because its revision 1 is also the document's.
  batch(item('frm_menu', 'ready'), item('frm_order', 'ready'));
  raise(bridge.canvas.onReview, { canvasId: 'cvs_1', revision: 1, status: 'pending' } as never);
  await userEvent.click(page.getByRole('button', { name: 'Retry layout check' }));
  expect(asked.at(-1)).toEqual(['/shop', 'cvs_1', 1]);
  await expect.element(page.getByText('The canvas has changed.')).toBeVisible();
});
