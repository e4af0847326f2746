import { settled } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useBrowserPlacement } from './browser-placement';

function Page({ hasBanner }: { hasBanner: boolean }) {
  const area = useRef<HTMLDivElement>(null);
  useBrowserPlacement('tab_1', area, true, [hasBanner]);
  return (
    <aside className="side-panel">
      {hasBanner && <p style={{ height: 30 }}>Varnok is using this page</p>}
      <div ref={area} style={{ width: 300, height: 100 }} />
    </aside>
  );
}

test('a page moves for what stands beside it without being hidden, or it would lose what is typed', async () => {
  const bounds = vi.fn(bridge.browser.bounds);
  bridge.browser.bounds = bounds;
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const last = () => bounds.mock.lastCall?.[1];
  await settled(() => root.render(<Page hasBanner={false} />));
  await expect.poll(last).toMatchObject({ height: 100 });
  const before = last()?.y ?? 0;
  await settled(() => root.render(<Page hasBanner />));
  await expect.poll(() => last()?.y).toBeGreaterThan(before);
  expect(bounds.mock.calls.map(([, place]) => place)).not.toContain(null);
  await settled(() => root.unmount());
  expect(last()).toBeNull();
});
