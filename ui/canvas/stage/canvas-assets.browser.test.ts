import { documentWith, text } from '@varnok/canvas-core/testing/documents';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { type CanvasState, type CanvasViewProps, EMPTY_CANVAS } from '../state/canvas-state';
import { followAssets } from './canvas-assets';

test('a font that is still on its way is asked for again, until it is there', async () => {
  const answer = { css: '', results: [], warnings: ['Still on its way'] };
  const ensureFonts = vi.fn(async () => answer);
  Object.assign(bridge.canvas, { ensureFonts });
  const store = createStore<CanvasState>(() => EMPTY_CANVAS);
  onTestFinished(followAssets({ store, props: () => ({ folder: '/shop' }) as CanvasViewProps }));
  const change = (content: string) =>
    store.setState({ doc: documentWith([], [text('title', { content, typography: { fontFamily: 'Late' } })]) });
  ensureFonts.mockRejectedValueOnce(new Error('Busy'));
  change('One');
  await expect.poll(() => ensureFonts).toHaveBeenCalledTimes(1);
  change('Two');
  await expect.poll(() => ensureFonts).toHaveBeenCalledTimes(2);
  ensureFonts.mockResolvedValue({ ...answer, css: '@font-face {}', warnings: [] });
  window.dispatchEvent(new Event('focus'));
  await expect.poll(() => store.getState().fontCss).toBe('@font-face {}');
  change('Three');
  window.dispatchEvent(new Event('focus'));
  expect(ensureFonts).toHaveBeenCalledTimes(3);
});
