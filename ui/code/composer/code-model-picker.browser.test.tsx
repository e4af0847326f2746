/*
 * Drives the model picker in a browser with keys and pointer events, and checks where the focus
 * lands and which choices are reported. `Picker` plays the parent: it hands each choice to the
 * `chosen` mock and keeps it in state, so the picker shows what was chosen. Each test starts with
 * a fresh root and a cleared mock.
 */
import '@varnok/shell/testing/set-up';
import type { ModelChoice, ModelEntry } from '@varnok/desktop/shared/code-records';
import { useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { CodeModelPicker } from './code-model-picker';

/**
 * One model with efforts to tune, and one without `vision`, which the first test expects to be
 * disabled because the draft has images.
 */
const models: ModelEntry[] = [
  {
    id: 'qwen3',
    name: 'Qwen3',
    tools: true,
    vision: true,
    efforts: ['low', 'medium', 'high'],
    defaultEffort: 'medium',
  },
  { id: 'glm-4.6', name: 'GLM 4.6', tools: true },
];
/**
 * A locator looks its element up at each use, so it can be made before anything is rendered.
 */
const trigger = page.getByRole('button', { name: 'Choose model' });

let root: Root;
const chosen = vi.fn<(choice: ModelChoice) => void>();

function Picker() {
  const [choice, setChoice] = useState<ModelChoice>({ kind: 'auto', profile: 'power' });
  const choose = (next: ModelChoice) => {
    chosen(next);
    setChoice(next);
  };
  return <CodeModelPicker choice={choice} setChoice={choose} models={models} hasImages />;
}

beforeEach(() => {
  chosen.mockReset();
  const place = document.createElement('div');
  // At the bottom right, since the popover opens upwards and ends at the right edge of its anchor.
  place.style.cssText = 'position: fixed; right: 20px; bottom: 20px';
  document.body.append(place);
  root = createRoot(place);
  root.render(<Picker />);
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
});

test('a model is found and tuned by keys alone, and Escape leads back', async () => {
  await expect.element(trigger).toHaveTextContent('AutoPower');
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(page.getByRole('slider', { name: 'Priority' })).toHaveFocus();
  // Escape returns to the button and Enter opens the tuning again, with the slider focused. Three
  // steps back from there reach the control that leads to the list.
  await userEvent.keyboard('{Escape}{Enter}{Shift>}{Tab}{Tab}{Tab}{/Shift}{Enter}');
  await expect.element(page.getByRole('searchbox', { name: 'Search models' })).toHaveFocus();
  await expect.element(page.getByRole('button', { name: 'GLM 4.6', exact: true })).toBeDisabled();
  await userEvent.keyboard('qwen{ArrowDown}{Enter}');
  await expect.element(page.getByRole('slider', { name: 'Effort' })).toHaveFocus();
  // The priority chosen for Auto travels along in `profile`, and the effort starts at the model's
  // default.
  expect(chosen).toHaveBeenLastCalledWith({ kind: 'manual', id: 'qwen3', profile: 'power', effort: 'medium' });
  await userEvent.keyboard('{ArrowRight}{Escape}');
  expect(chosen).toHaveBeenLastCalledWith({ kind: 'manual', id: 'qwen3', profile: 'power', effort: 'high' });
  await expect.element(trigger).toHaveFocus();
});

test('a drag chooses where it ends, at the last level beyond the end', async () => {
  await userEvent.click(trigger);
  const slider = page.getByRole('slider', { name: 'Priority' }).element();
  const { left, right, top } = slider.getBoundingClientRect();
  const send = (type: string, clientX: number) =>
    slider.dispatchEvent(
      new PointerEvent(type, { pointerId: 1, button: 0, clientX, clientY: top + 5, bubbles: true, cancelable: true }),
    );
  // A made-up pointer can't be captured.
  slider.setPointerCapture = () => {};
  send('pointerdown', right - 40);
  await expect.poll(() => slider.closest('[data-dragging]')).not.toBeNull();
  // Far beyond the left end, where the value has to stop at the last level. Nothing may be
  // reported until the pointer is up.
  send('pointermove', left - 500);
  expect(chosen).not.toHaveBeenCalled();
  send('pointerup', left - 500);
  expect(chosen.mock.calls).toEqual([[{ kind: 'auto', profile: 'savings' }]]);
});
