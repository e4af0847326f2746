/*
 * Draws the first frame of a document straight into the page, with the parts that the canvas stage
 * is made of but without its view. The function is put on `window`, where a script outside this
 * module can call it with a document and its icons.
 */
import { drawLayers } from '@varnok/canvas/stage/layer';
import { LiveViewport } from '@varnok/canvas/stage/live-viewport';
import { RootStyles } from '@varnok/canvas/stage/shadow-roots';
import { StageElements } from '@varnok/canvas/stage/stage-elements';
import { stageIcons } from '@varnok/canvas/stage/stage-icons';
import { type CanvasDocument, frameCssDeclarations, inlineStyle } from '@varnok/canvas-core/interface';

/**
 * Made once for the page and handed to each drawing.
 */
const elements = new StageElements(new LiveViewport());

/** Draws the document's only frame as the stage does, without the marks and controls around it. */
function drawFrame(doc: CanvasDocument, icons: Readonly<Record<string, string>>) {
  // A document without a page or frame leaves the page as it was.
  const frame = doc.pages[0]?.frames[0];
  if (!frame) return;
  const host = document.createElement('div');
  host.style.cssText = `position: absolute; left: 0; top: 0; width: ${frame.width}px; height: ${frame.height}px`;
  // Replaces whatever the body held, so a second call does not add to the first drawing.
  document.body.replaceChildren(host);
  const styles = new RootStyles();
  styles.setDocument(doc);
  const content = document.createElement('div');
  content.className = 'cv-artboard-content';
  content.style.cssText = inlineStyle(frameCssDeclarations(frame));
  // The content goes into the root that `open` returns for the host, not into the host directly,
  // so that it stands with the artboard styles.
  styles.open(host, 'artboard').replaceChildren(content);
  const resolveIconSvg = stageIcons(() => new Map(Object.entries(icons)));
  drawLayers(content, frame.children, { elements, resolveIconSvg, editedId: () => undefined });
}

Object.assign(window, { drawFrame });
