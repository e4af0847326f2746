/*
 * Mounts a canvas view in the test's browser page, on a document with one artboard and optional
 * loose layers. The bridge is filled before the view renders, and the caller goes on once the tree
 * is visible and a frame has passed. What the view then does to the document can be checked in the
 * engine, through `shell` and `layer`.
 */
import '@varnok/shell/testing/set-up';
import type { CanvasDocument, LayerNode } from '@varnok/canvas-core/interface';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished } from 'vitest';
import { page } from 'vitest/browser';
import { CanvasView } from '../canvas-view';
import { canvasBridge } from './canvas-bridge';

const ARTBOARD = { id: 'menu', name: 'menu', x: 0, y: 0, width: 300, height: 400, revision: 0 };

/** A canvas with the artboard "menu", in a view of its own. */
export async function showCanvas(
  children: readonly LayerNode[],
  layers: readonly LayerNode[] = [],
  wantedIds?: readonly string[],
) {
  const doc = {
    id: 'cvs_1',
    name: 'Menu',
    revision: 1,
    tokens: {},
    pages: [{ id: 'page_1', name: 'Page 1', frames: [{ ...ARTBOARD, children }], layers }],
  } as unknown as CanvasDocument;
  const shell = canvasBridge(doc);
  const place = document.body.appendChild(document.createElement('div'));
  place.style.cssText = 'width: 1000px; height: 700px; display: flex';
  const root = createRoot(place);
  const close = () => {
    root.unmount();
    place.remove();
  };
  // Registered before the render, so the view is taken down even if the wait for the tree fails.
  onTestFinished(close);
  root.render(
    <CanvasView
      folder="/shop"
      canvasId="cvs_1"
      active
      working={false}
      sessionId={undefined}
      agents={[]}
      expanded={false}
      wantedIds={wantedIds}
      onRenameTab={() => undefined}
    />,
  );
  await expect.element(page.getByRole('tree')).toBeVisible();
  // Everything is brought into view with the first frame, which comes late on a busy machine.
  await new Promise(requestAnimationFrame);
  /** The layer as the shell has it. */
  const layer = (id: string) => {
    const [{ frames, layers: loose = [] } = { frames: [] }] = shell.engine.snapshot().pages;
    const all: LayerNode[] = [...frames.flatMap((one) => one.children), ...loose];
    // The list grows while it is walked, so what lies in nested frames gets its turn too. It is a
    // fresh array, so the snapshot's own lists stay unchanged.
    for (const one of all) {
      if (one.id === id) return one;
      if (one.kind === 'frame') all.push(...one.children);
    }
    return undefined;
  };
  return { shell, layer, close };
}
