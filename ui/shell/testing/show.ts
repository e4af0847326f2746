import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach } from 'vitest';

declare global {
  // React's own switch, read while it settles an update.
  var IS_REACT_ACT_ENVIRONMENT: boolean | undefined;
}

const shown: { root: Root; place: HTMLElement }[] = [];

/** Puts a component into the page, its effects done; gone after the test. */
export async function show(content: ReactNode): Promise<HTMLElement> {
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  shown.push({ root, place });
  await settled(() => root.render(content));
  return place;
}

/** Runs a change and waits until the page shows all that follows from it. */
export async function settled(change: () => void) {
  globalThis.IS_REACT_ACT_ENVIRONMENT = true;
  await act(async () => change());
  globalThis.IS_REACT_ACT_ENVIRONMENT = false;
}

afterEach(async () => {
  for (const { root, place } of shown.splice(0)) {
    await settled(() => root.unmount());
    place.remove();
  }
});
