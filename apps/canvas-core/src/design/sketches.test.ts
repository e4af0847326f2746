/*
 * Runs renderSketches against a fake runtime, with no browser. The fake returns fixed layers and
 * pictures and fails on demand, with a CanvasError for the html 'bad' and a plain Error for the
 * name 'Crash', so one batch mixes successes with both kinds of failure. Requests for pictures
 * gather in a shared array, from which the first test reads the frame and tokens that were sent.
 */
import { expect, test } from 'vitest';
import { CanvasError } from '../document/canvas-error';
import { CanvasSessionEngine } from '../engine/session-engine';
import type { CanvasRuntime, RenderRequest } from '../render/render-records';
import { box, documentWith } from '../testing/documents';
import { renderSketches } from './sketches';

/**
 * Nothing empties this between tests. Entry 0 is the first sketch of the first test, and the
 * refused calls further down add nothing, because they fail before the runtime is used.
 */
const captured: RenderRequest[] = [];
const runtime: Pick<CanvasRuntime, 'compileSections' | 'captureFrame'> = {
  async compileSections({ sections: [section] }) {
    if (section?.html === 'bad') throw new CanvasError('INVALID_SUBSET', 'No scripts.');
    return {
      sections: [{ id: 's', layers: [box('root', [], { style: { marginTop: '40px' } })] }],
      sourceStyles: {},
      renderWarnings: ['Font.'],
    };
  },
  async captureFrame(request) {
    captured.push(request);
    if (request.frame?.name === 'Crash') throw new Error('The page crashed');
    return { pngBase64: 'iVBO', width: 640, height: 400, scale: 0.5, warnings: ['[small-text] x'] };
  },
};
const item = (name: string, html = '<p>') => ({ name, direction: 'Calm', html });

test('pictures ideas in the colours of a canvas; one that fails leaves the others', async () => {
  const engine = new CanvasSessionEngine(documentWith([]));
  engine.setTokens({ colors: { ink: '#111' } }, { actor: 'user' });
  const items = [item('Calm · Editorial'), item('Bad', 'bad'), item('Crash'), item('Last')];
  const { images, report } = await renderSketches({ width: 1280, height: 800, items }, runtime, '/project', engine);
  expect(images).toHaveLength(2);
  expect(report).toMatchObject({ scale: 0.5, saved: false, canvas_id: 'cnv_test', revision: 1, stale: false });
  // index counts requests and image counts pictures made, so the two failures in between leave the
  // last idea with index 3 but image 2.
  expect(report.sketches).toEqual([
    { index: 0, image: 1, name: 'Calm Editorial', direction: 'Calm', warnings: ['Font.', '[small-text] x'] },
    { index: 1, error: 'INVALID_SUBSET', message: 'No scripts.' },
    { index: 2, error: 'INTERNAL_ERROR', message: 'The page crashed' },
    { index: 3, image: 2, name: 'Last', direction: 'Calm', warnings: ['Font.', '[small-text] x'] },
  ]);
  expect(captured[0]).toMatchObject({
    scale: 0.5,
    frame: { width: 1280, children: [{ style: { margin: '0', width: '1280px' } }] },
    doc: { tokens: { colors: { ink: '#111' } } },
  });
  // toMatchObject accepts extra properties, so the 40px top margin of the compiled layer has to be
  // ruled out separately.
  expect(captured[0]?.frame?.children[0]?.style).not.toHaveProperty('marginTop');
  expect(engine.revision).toBe(1);
});

// A width of 0.5 is positive and gets past the first check, so it needs the second one.
test.each([
  [{ width: 0 }, 'width must be positive.'],
  [{ width: 0.5 }, 'Sketch dimensions must be at least one pixel.'],
  [{ items: 'x' }, 'Provide sketches in items.'],
])('refuses %j', async (args, message) => {
  await expect(
    renderSketches({ width: 9, height: 9, items: [item('a')], ...args }, runtime, '/project'),
  ).rejects.toThrow(message);
});
