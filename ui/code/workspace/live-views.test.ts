import { expect, it, vi } from 'vitest';
import { createLiveViews } from './live-views';

it('shows what comes after a visit that ended while a session streamed', async () => {
  vi.stubGlobal('window', new EventTarget());
  const views = createLiveViews({ isOpen: () => true, marked: () => {}, rested: () => {} });
  const take = (title: string) =>
    views.take(
      {
        directory: '/a',
        working: true,
        view: { status: 'ready', session: { id: 's', title }, messages: [], permissions: [], forms: [] },
      },
      false,
    );
  const shown = () => [...views.store.getState().values()][0]?.view.session?.title;
  const endVisit = views.followKeys();
  take('one');
  await vi.waitFor(() => expect(shown()).toBe('one'));
  take('two');
  endVisit();
  take('three');
  await vi.waitFor(() => expect(shown()).toBe('three'));
});
