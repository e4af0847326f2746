import { expect, test } from 'vitest';
import { DOM_DISCOVER_FONTS_SCRIPT } from '../page-scripts';

test('a frame names the families that it really draws with', () => {
  document.body.innerHTML = `
    <style>.a::before { content: 'x'; font-family: 'Before Face' }</style>
    <p style="font-family: Outside">not in the frame</p>
    <div data-frame-id="f" style="font-family: Times, serif">
      <p class="a" style='font-family: "Two Words", Arial'>text</p>
      <span data-canvas-icon="lucide:star"><svg style="font-family: Svg"><path style="font-family: Inner" /></svg></span>
      <svg style="font-family: Drawn"><g style="font-family: Inner" /></svg>
    </div>`;
  const text = `window.families = ${DOM_DISCOVER_FONTS_SCRIPT}`;
  document.head.append(Object.assign(document.createElement('script'), { text }));
  expect(window).toHaveProperty('families', ['Times', 'Two Words', 'Before Face', 'Drawn']);
});
