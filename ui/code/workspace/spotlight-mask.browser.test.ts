/*
 * Checks in a real layout which parts of a pane stay clear over canvas layers. Each test builds a
 * page with `place`, passes the returned pane to `spotlightCutouts`, and reads the holes back out
 * of the mask's SVG with `holesOf`. The page is emptied after each test.
 */
import { afterEach, expect, test } from 'vitest';
import { spotlightCutouts } from './spotlight-mask';

afterEach(() => document.body.replaceChildren());

/** A canvas at half its size under a pane, with one frame and a layer in it. */
function place(layerStyle: string) {
  // The quotes in the canvas id make the lookup depend on escaping. The pane starts 10px below the
  // stage, so the stage's top strip is outside it.
  document.body.innerHTML = `
    <div class="cv-root" data-canvas-id='cvs_"1"' style="position: fixed; inset: 50px auto auto 50px">
      <div class="cv-stage" style="position: relative; width: 400px; height: 300px; overflow: hidden">
        <div style="scale: 0.5; transform-origin: 0 0">
          <div class="cv-frame-wrap" data-frame-id="frm_1">
            <div class="cv-artboard" style="width: 200px; height: 400px">
              <div class="cv-artboard-shadow-host"></div>
            </div>
          </div>
        </div>
      </div>
    </div>
    <div class="pane" style="position: fixed; inset: 60px auto auto 50px; width: 400px; height: 290px">
      <div class="thread" style="position: absolute; inset: 200px 0 0 0"></div>
    </div>`;
  const host = document.querySelector('.cv-artboard-shadow-host')?.attachShadow({ mode: 'open' });
  if (host) host.innerHTML = `<div data-layer-id="lyr_1" style="position: absolute; ${layerStyle}"></div>`;
  return document.querySelector('.pane') as HTMLElement;
}

/**
 * Only the holes are black, so the white rects are skipped; a null mask gives an empty list.
 */
const holesOf = (maskUrl: string | null) =>
  [...decodeURIComponent(maskUrl ?? '').matchAll(/<rect ([^>]*) fill="black"/g)].map(([, attributes]) => attributes);

test('each layer is left clear where it is seen, with its corners', () => {
  const layer = 'left: 20px; top: 100px; width: 100px; height: 40px; border-radius: 12px';
  const found = spotlightCutouts(place(layer), 'cvs_"1"', ['lyr_1', 'gone', 'frm_1']);
  // At half size the layer's top is 50 + 100 / 2 = 100, which is 40 below the pane's top at 60.
  // The frame loses its upper 10px to the pane's edge: 200 - 10 = 190.
  expect(holesOf(found.maskUrl)).toEqual([
    'x="10" y="40" width="50" height="20" rx="6" ry="6"',
    'x="0" y="0" width="100" height="190"',
  ]);
  expect(found.overlapsThread).toBe(false);
});

test('nothing is cut out for what can’t be seen, and a layer under the words is told', () => {
  // 900 / 2 = 450 lies beyond the stage's width of 400.
  const hidden = place('left: 900px; top: 0; width: 100px; height: 40px');
  expect(spotlightCutouts(hidden, 'cvs_"1"', ['lyr_1']).maskUrl).toBeNull();
  expect(spotlightCutouts(hidden, 'other', ['frm_1']).maskUrl).toBeNull();
  const low = place('left: 0; top: 560px; width: 100px; height: 400px');
  const found = spotlightCutouts(low, 'cvs_"1"', ['lyr_1']);
  expect(found.overlapsThread).toBe(true);
  // The layer starts at 50 + 280 = 330 and the stage ends at 350, so 20 of its 200px remain.
  expect(holesOf(found.maskUrl)).toEqual(['x="0" y="270" width="50" height="20"']);
});
