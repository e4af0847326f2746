import { shape, text } from '@varnok/canvas-core/testing/documents';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { showCanvas } from './testing/show-canvas';

const row = (name: string) => page.getByRole('treeitem', { name, exact: true });
const stage = () => document.querySelector('.cv-stage') as HTMLElement;

/** What lies at a point, also in the designs' own roots. */
function elementAt(x: number, y: number): Element {
  let found = document.elementFromPoint(x, y) ?? stage();
  for (let inner = found; inner.shadowRoot; found = inner) {
    const next = inner.shadowRoot.elementFromPoint(x, y);
    if (!next || next === inner) break;
    inner = next;
  }
  return found;
}

/** The pointer in pixels of the stage. */
function pointer(type: 'down' | 'move' | 'up', x: number, y: number) {
  const { left, top } = stage().getBoundingClientRect();
  const at = { clientX: left + x, clientY: top + y, buttons: type === 'up' ? 0 : 1, pointerId: 1 };
  const event = new PointerEvent(`pointer${type}`, { ...at, bubbles: true, composed: true, cancelable: true });
  elementAt(at.clientX, at.clientY).dispatchEvent(event);
}

test('one goes on drawing while the shell is silent, and all of it arrives', async () => {
  const { shell } = await showCanvas([]);
  let answer: () => void = () => undefined;
  shell.busy = new Promise((resolve) => {
    answer = resolve;
  });
  stage().focus();
  await userEvent.keyboard('f');
  pointer('down', 20, 20);
  pointer('move', 120, 100);
  pointer('up', 120, 100);
  await expect.element(row('Frame 2')).toBeVisible();
  await userEvent.keyboard('{ArrowRight}{Control>}{Shift>}h{/Shift}{/Control}');
  await expect.element(row('Frame 2').getByRole('button', { name: 'Show' })).toBeVisible();
  expect(shell.engine.snapshot().pages[0]?.frames).toHaveLength(1);
  answer();
  await vi.waitFor(() => expect(shell.engine.snapshot().pages[0]?.frames[1]).toMatchObject({ visible: false }));
});

test('a layer that an agent deletes under the pointer is gone, and the next drag works', async () => {
  const style = { position: 'absolute', width: '80px', height: '80px', fill: '#c8412b' };
  const { shell, layer } = await showCanvas([
    shape('a', { style: { ...style, x: 20, y: 20 } }),
    shape('b', { style: { ...style, x: 20, y: 160 } }),
  ]);
  const middleOf = (id: string): [number, number] => {
    const host = document.querySelector('.cv-artboard-shadow-host')?.shadowRoot;
    const element = host?.querySelector(`[data-layer-id="${id}"]`) as HTMLElement;
    const { x, y, width, height } = element.getBoundingClientRect();
    const { left, top } = stage().getBoundingClientRect();
    return [x + width / 2 - left, y + height / 2 - top];
  };
  const [x, y] = middleOf('a');
  pointer('down', x, y);
  pointer('move', x + 30, y);
  shell.agent((engine, meta) => engine.deleteLayers(['a'], meta));
  pointer('move', x + 40, y + 40);
  pointer('up', x + 40, y + 40);
  await expect.element(row('a')).not.toBeInTheDocument();

  const [toX, toY] = middleOf('b');
  pointer('down', toX, toY);
  pointer('move', toX + 60, toY);
  pointer('up', toX + 60, toY);
  await vi.waitFor(() => expect(layer('b')?.style?.x).toBeGreaterThan(40));
});

test('designs are hidden with what is around them', async () => {
  await showCanvas([text('Soup')], [text('Salad')]);
  const drawn = Array.from(document.querySelectorAll('.cv-artboard-shadow-host'), ({ shadowRoot }) =>
    shadowRoot?.querySelector('[data-layer-id]'),
  );
  (stage().closest('.cv-root') as HTMLElement).style.visibility = 'hidden';
  expect(drawn.map((layer) => layer && getComputedStyle(layer).visibility)).toEqual(['hidden', 'hidden']);
});
