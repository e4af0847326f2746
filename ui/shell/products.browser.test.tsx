/*
 * Holds back the import of one product to see that the previous one stays on screen until it has
 * loaded.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { CodeApp, useLoadedRoute } from './products';
import { settled, show } from './testing/show';

/**
 * The mock below is moved above the imports, so the promise it waits for has to be hoisted as
 * well.
 */
const loading = vi.hoisted(() => {
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  return { end, ended };
});
vi.mock('@varnok/code/code-app', async () => {
  await loading.ended;
  return { default: () => <h1>Code</h1> };
});

test('a product stays on screen until the next one is loaded', async () => {
  let go: (route: string) => void = () => {};
  function Products() {
    const [route, setRoute] = useState('/create');
    go = setRoute;
    return useLoadedRoute(route) === '/code' ? <CodeApp user={{ name: 'Ines', image: null }} /> : <h1>Create</h1>;
  }
  await show(<Products />);
  // The route has changed but the chunk is still held, so the hook goes on returning "/create".
  await settled(() => go('/code'));
  await expect.element(page.getByRole('heading', { name: 'Create' })).toBeVisible();
  loading.end();
  await expect.element(page.getByRole('heading', { name: 'Code' })).toBeVisible();
});
