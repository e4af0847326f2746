/*
 * Opens the ring of an image bubble by keyboard and checks that the keypress which opened it does
 * not also start a generation. A stubbed fetch serves the session and the capabilities, Opener
 * mounts OrbitChoices on a click, and a store subscription records whether isRunning ever becomes
 * true.
 */
import type { CreateNode } from '@varnok/desktop/shared/service-records';
import { show } from '@varnok/shell/testing/show';
import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { startStudio } from '../start-studio';
import { type Studio, StudioContext } from '../studio';
import { OrbitChoices } from './orbit-choices';

afterEach(() => void vi.unstubAllGlobals());

const picture: CreateNode = { id: 'picture', x: 300, y: 0, kind: 'image' };

function Opener({ studio }: { studio: Studio }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <StudioContext value={studio}>
      <button type="button" onClick={() => setOpen(true)}>
        Image
      </button>
      {isOpen && <OrbitChoices node={picture} contextual={false} visible exited={() => {}} />}
    </StudioContext>
  );
}

test('the key that opens the ring of a picture makes none, however long it is held', async () => {
  const text: CreateNode = { id: 'text', x: 0, y: 0, kind: 'instruction', prompt: 'A harbour' };
  const graph = { nodes: [text, picture], edges: [{ from: 'text', to: 'picture' }] };
  // The image node has an edge from the text, so Generate is offered; image: true in the
  // capabilities lets it be enabled.
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(
      address.endsWith('/one')
        ? { id: 'one', name: 'Harbours', revision: 1, graph, runs: [] }
        : { sessions: [], image: true, video: true },
    ),
  );
  const { studio, end } = startStudio('ada', 'one');
  await expect.poll(() => studio.store.getState().session?.id).toBe('one');
  await show(<Opener studio={studio} />);
  const begun = vi.fn();
  // Subscribed before the keys are pressed, so that a run which starts and ends quickly is still
  // noticed.
  studio.store.subscribe(({ isRunning }) => isRunning && begun());
  // Enter goes down three times before it is released: the first opens the ring, which moves the
  // focus to Generate, and the repeats land there.
  await userEvent.keyboard('{Tab}{Enter>3/}');
  await expect.element(page.getByRole('button', { name: 'Generate' })).toHaveFocus();
  expect(begun).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  expect(begun).toHaveBeenCalled();
  end();
});
