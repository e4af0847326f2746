/*
 * Draws marks against a stubbed bridge and checks which picture each one ends up with and how
 * often the app list is asked for. The catalog is module state that outlives a test, so the two
 * cases with marks use different app ids. The last case works on raw pixels alone.
 */
import { settled, show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { expect, test, vi } from 'vitest';
import { AppFolderContext, ingestAppCatalog } from './app-catalog';
import { AppMark } from './app-mark';
import { dominantColor } from './logo-color';

const picture = (place: Element, id: string) => place.querySelector(`[data-app="${id}"]`)?.firstElementChild;

test('all marks of a page ask for the app list once, then show logos, brands or a plain sign', async () => {
  let answer: (apps: unknown) => void = () => undefined;
  // The promise stays open until answer is called, so the waiting state can be seen first.
  const call = vi.fn(() => new Promise((resolve) => (answer = resolve)));
  bridge.code.call = call;
  bridge.code.cacheAppLogo = async (id) => (id === 'jira' ? 'updated' : false);
  const ids = ['jira', 'github', 'odd', ...Array.from({ length: 50 }, (_, at) => `app${at}`)];
  const place = await show(
    <AppFolderContext value="/work">
      {ids.map((id) => (
        <AppMark key={id} id={id} />
      ))}
    </AppFolderContext>,
  );
  expect(call.mock.calls).toEqual([['apps.catalog', { directory: '/work' }]]);
  expect(picture(place, 'jira')).toHaveAttribute('data-logo-placeholder');

  // The github entry has no name, so readAppRecords drops it and the mark falls back to its
  // built-in brand. The logo of jira goes through the stubbed cache, whose "updated" adds the v
  // part to the address.
  await settled(() => answer([{ id: 'jira', name: 'Jira', logo: 'https://logos.example/api/jira' }, { id: 'github' }]));
  await expect.poll(() => picture(place, 'jira')?.getAttribute('src')).toMatch(/^\/code-app-logo\?id=jira&v=\d+$/);
  expect(picture(place, 'github')).toHaveAttribute('data-brand');
  expect(picture(place, 'odd')?.tagName).toBe('svg');
});

test('a mark without a folder shows what it has and asks for nothing', async () => {
  const call = vi.fn(async () => undefined);
  bridge.code.call = call;
  ingestAppCatalog([{ id: 'linear', name: 'Linear', status: 'connected', logo: 'https://logos.example/api/linear' }]);
  const place = await show(
    <>
      <AppMark id="linear" logo={null} />
      <AppMark id="unheard" />
    </>,
  );
  // The catalog holds a source for linear by now, but a null logo keeps the mark to built-in
  // pictures.
  expect(picture(place, 'linear')).toHaveAttribute('data-brand');
  expect(picture(place, 'unheard')?.tagName).toBe('svg');
  expect(call).not.toHaveBeenCalled();
});

test('finds the colour that most of a logo shares', () => {
  const pixels = (count: number, ...color: number[]) => Array.from({ length: count }, () => color).flat();
  expect(dominantColor([...pixels(9, 255, 255, 255, 255), ...pixels(7, 255, 0, 0, 255)])).toBeUndefined();
  const two = [...pixels(20, 250, 10, 10, 255), ...pixels(20, 10, 10, 250, 255), ...pixels(90, 0, 0, 250, 100)];
  expect(dominantColor(two)).toBe('rgb(250 10 10)');
});
