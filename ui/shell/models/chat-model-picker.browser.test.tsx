/*
 * Browser tests of the model picker inside a small form that holds the settings as the real parent
 * would. Requests for ratings go to a mock, and the tests read the settings back from the last
 * render.
 */
import type { ModelEntry } from '@varnok/desktop/shared/code-records';
import type { ChatSelection } from '@varnok/desktop/shared/service-records';
import { useState } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { show } from '../testing/show';
import { effortsOf, ModelPicker } from './chat-model-picker';

/**
 * Between them the entries cover levels out of order, an unknown level, a single level, no levels,
 * no vision and an unavailable model.
 */
const models: ModelEntry[] = [
  { id: 'claude-4', name: 'Claude 4', efforts: ['high', 'default', 'odd', 'low'], vision: true, tools: true },
  { id: 'zz-9', name: 'Zebra', efforts: ['low'], vision: true, tools: true },
  { id: 'claude-text', name: 'Claude Text', tools: true },
  { id: 'qwen-2', name: 'Qwen 2', unavailable: true },
];
let settings: ChatSelection;

function Composer({ hasImages = true }: { hasImages?: boolean }) {
  const [held, setHeld] = useState<ChatSelection>({
    model: 'auto',
    effort: 'default',
    profile: 'balanced',
    search: true,
  });
  // Hands the state of the latest render to the test.
  settings = held;
  return (
    <form style={{ anchorName: '--chat-composer', marginTop: 400 } as object}>
      <ModelPicker settings={held} setSettings={setHeld} models={models} hasImages={hasImages} disabled={false} />
    </form>
  );
}

const answers = vi.fn();
// The returned function runs after each test and puts the real fetch back.
beforeEach(() => {
  answers.mockReset();
  vi.stubGlobal('fetch', async (address: string) => answers(address));
  return () => vi.unstubAllGlobals();
});
const press = (name: string | RegExp) => page.getByRole('button', { name }).click();

test('known levels come first and in their order', () => {
  // "default" is dropped and "odd", which has no usual place, goes last. Models without levels
  // give an empty list.
  expect(models.map(effortsOf)).toEqual([['low', 'high', 'odd'], ['low'], [], []]);
});

test('a model is chosen, explained and tuned', async () => {
  // The first request fails, so that Retry has something to do; later ones succeed.
  answers.mockReturnValueOnce(new Response('', { status: 500 }));
  answers.mockReturnValue(Response.json({ ratings: { coding: { score: 8 } } }));
  await show(<Composer />);
  await press('Choose model');
  await press('Power');
  await press('Claude 4');
  expect(answers).toHaveBeenCalledWith('/api/chat/models/claude-4/ratings');
  await press('Retry');
  await expect.element(page.getByRole('group', { name: 'Model ratings' })).toHaveTextContent('8/10Coding');

  const byDefault = page.getByRole('switch', { name: 'Default effort' });
  const scale = page.getByRole('slider', { name: 'Effort' });
  await expect.element(scale).toHaveAttribute('aria-valuetext', 'Default');
  await byDefault.click();
  // Nothing is remembered for this model yet, so leaving the default starts at its first level.
  expect(settings.effort).toBe('low');
  await userEvent.keyboard('{Tab}{ArrowRight}');
  expect(settings.effort).toBe('high');
  // On and off again: the level left behind, "high", comes back.
  await byDefault.click();
  await byDefault.click();
  expect(settings.effort).toBe('high');
  await press('Zebra');
  // A new model starts at its default effort, while the priority chosen under Auto is kept.
  expect(settings).toEqual({ model: 'zz-9', effort: 'default', profile: 'power', search: true });
  await expect.element(scale).not.toBeInTheDocument();
});

test('the keyboard goes through what can answer; the others say why they can’t', async () => {
  await show(<Composer />);
  await press('Choose model');
  const focused = () => document.activeElement?.textContent;
  await userEvent.keyboard('{ArrowUp}');
  // The rows that can take focus are Auto, Claude 4 and Zebra, so two steps down from here pass
  // Auto.
  expect(focused()).toBe('Zebra');
  await userEvent.keyboard('{ArrowDown}{ArrowDown}');
  expect(focused()).toBe('Claude 4');
  await expect.element(page.getByRole('button', { name: 'Claude Text' })).toHaveTextContent('Does not support images');
  await expect.element(page.getByRole('button', { name: 'Qwen 2' })).toHaveTextContent('Unavailable');
  // These words stand in neither the name nor the id of Zebra.
  await page.getByRole('searchbox').fill('other mod');
  await expect.element(page.getByRole('button', { name: 'Zebra' })).toBeVisible();
  // One letter more than "auto", so the Auto row goes too.
  await page.getByRole('searchbox').fill('autos');
  await expect.element(page.getByText('No models found.')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('button', { name: 'Choose model' })).toHaveFocus();
});
