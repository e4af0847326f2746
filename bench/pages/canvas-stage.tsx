/*
 * Shows the benchmark document in the real canvas view, filling the window. The bridge is set up
 * first, then the view is loaded and rendered once, and `show` stays on `window` to render it
 * again with other ids.
 */
import { canvasBridge } from '@varnok/canvas/testing/canvas-bridge';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import '@varnok/shell/kit/kit.css';
import { createRoot } from 'react-dom/client';
import { benchDocument } from './canvas-document';

const doc = benchDocument();
canvasBridge(doc);

// The page takes its bridge when it is loaded.
const { CanvasView } = await import('@varnok/canvas/canvas-view');
const main = document.body.appendChild(document.createElement('main'));
main.style.cssText = 'display: flex; height: 100vh';
/**
 * One root serves each call of `show`, so a later call updates the mounted view rather than
 * opening a new one.
 */
const root = createRoot(main);
const show = (wantedIds?: readonly string[]) =>
  root.render(
    <CanvasView
      folder="/bench"
      canvasId={doc.id}
      active
      working={false}
      sessionId={undefined}
      agents={[]}
      expanded={false}
      wantedIds={wantedIds}
      onRenameTab={() => undefined}
    />,
  );
show();
/** For the measurement, which selects many things at once. */
Object.assign(window, { show });
