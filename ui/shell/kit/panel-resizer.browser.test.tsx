/*
 * Drives a PanelResizer with keys, double clicks and made-up pointer events, and reads the outcome
 * from its aria-valuenow. A small Panel owns the width and the hidden state, as the resizer keeps
 * neither itself. The save mock is shared by the tests, so its calls add up until it is cleared.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { settled, show } from '../testing/show';
import { PanelResizer } from './panel-resizer';

const save = vi.fn();

/**
 * Starts at 300 within 200 and `most`; a `most` below 300 stands for a window that has shrunk.
 */
function Panel({ collapsible = false, most = 420 }: { collapsible?: boolean; most?: number }) {
  const [width, setWidth] = useState(300);
  const [hidden, setHidden] = useState(false);
  return (
    <div style={{ display: 'flex', height: 100 }}>
      <div id="panel" style={{ width: hidden ? 0 : width }} />
      <PanelResizer
        value={width}
        min={200}
        max={() => most}
        fallback={264}
        direction={1}
        set={setWidth}
        save={save}
        hidden={hidden}
        setHidden={collapsible ? setHidden : undefined}
        label="Resize sidebar"
      />
    </div>
  );
}

const separator = () => page.getByRole('separator', { name: 'Resize sidebar' });
/**
 * Reads 0 while the panel is hidden, whatever width is kept for it.
 */
const now = () => Number(separator().element().getAttribute('aria-valuenow'));

test('keys move the edge with the panel, and stay inside its limits', async () => {
  await show(<Panel />);
  const press = async (...keys: string[]) => {
    const seen = [];
    for (const key of keys) {
      await userEvent.keyboard(key);
      seen.push(now());
    }
    return seen;
  };
  await userEvent.keyboard('{Tab}');
  // 300 + 16 = 316, then 316 - 64 = 252 with Shift, then the two limits.
  expect(await press('{ArrowRight}', '{Shift>}{ArrowLeft}{/Shift}', '{End}', '{Home}')).toEqual([316, 252, 420, 200]);
  expect(save).toHaveBeenLastCalledWith(200);
  await separator().dblClick();
  expect(now()).toBe(264);
});

test('in a window that has become smaller it goes on from the width that is seen', async () => {
  await show(<Panel most={250} />);
  expect(now()).toBe(250);
  await userEvent.keyboard('{Tab}{ArrowLeft}');
  // 250 - 16 = 234; counted from the stored 300 it would be 284, cut to 250, and the key would
  // seem dead.
  expect(now()).toBe(234);
});

test('a panel dragged below half of its width is put away, and comes back as wide as it was', async () => {
  save.mockClear();
  await show(<Panel collapsible />);
  const element = separator().element();
  const send = (type: string, by: number) =>
    settled(() => {
      const place = { bubbles: true, pointerId: 1, isPrimary: true, clientX: 300 + by };
      element.dispatchEvent(new PointerEvent(type, place));
    });
  // Only a real pointer can be captured.
  element.setPointerCapture = () => {};
  // Moves are ignored until this has recorded the starting width and place.
  await send('pointerdown', 0);
  const seen = [];
  for (const by of [-50, -151, -150, -400]) {
    await send('pointermove', by);
    seen.push(now());
  }
  // Half of 300 is 150: at 149 the panel goes, at exactly 150 it is back, widened to the minimum
  // of 200.
  expect(seen).toEqual([250, 0, 200, 0]);
  expect(save).not.toHaveBeenCalled();
  await send('pointerup', -400);
  // Hiding puts the starting width back as the one to store, so neither 0 nor 200 is saved.
  expect(save.mock.calls).toEqual([[300]]);
});
