import { settled, show } from '@varnok/shell/testing/show';
import { bridge } from '@varnok/shell/testing/stub-bridge';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { useFileAnswer, useSessionDiff } from './code-queries';

let type: (query: string) => void = () => undefined;

function Search() {
  const [query, setQuery] = useState<string>();
  type = setQuery;
  return <p>{useFileAnswer('/work', query).matches.map(({ path }) => `${path} `)}</p>;
}

test('asks for files once the typing pauses', async () => {
  const call = vi.fn(async () => [{ path: 'orders.ts', uri: 'file:///work/orders.ts' }]);
  bridge.code.call = call;
  const place = await show(<Search />);
  for (const query of ['o', 'or', 'ord', 'order']) await settled(() => type(query));
  await expect.poll(() => place.textContent?.trim()).toBe('orders.ts');
  expect(call).toHaveBeenCalledOnce();
  expect(call).toHaveBeenCalledWith('files.find', { directory: '/work', query: 'order', fresh: true });
});

function Diff({ from, revision }: { from?: string; revision?: string }) {
  const changes = useSessionDiff('/work', 's', from, undefined, revision);
  return <output>{changes ? changes.value.map(({ file }) => file).join() || 'none' : 'not asked'}</output>;
}

test('keeps the last changes in sight while newer ones are asked for', async () => {
  const answers: ((files: unknown) => void)[] = [];
  bridge.code.call = () => new Promise((resolve) => answers.push(resolve));
  const file = (name: string) => ({ file: name, patch: '', additions: 1, deletions: 0 });
  let set: (props: { from?: string; revision?: string }) => void = () => undefined;
  function Page() {
    const [props, setProps] = useState<{ from?: string; revision?: string }>({});
    set = setProps;
    return <Diff {...props} />;
  }
  await show(<Page />);
  expect(answers).toHaveLength(0);
  await settled(() => set({ from: 'm1', revision: '1' }));
  await settled(() => answers[0]?.([file('a.ts'), { file: 7 }]));
  await expect.element(page.getByText('a.ts')).toBeVisible();
  await settled(() => set({ from: 'm1', revision: '2' }));
  await expect.element(page.getByText('a.ts')).toBeVisible();
  await settled(() => set({ from: 'm2', revision: '2' }));
  await settled(() => answers[1]?.([file('late.ts')]));
  await settled(() => answers[2]?.([file('b.ts')]));
  await expect.element(page.getByText('b.ts')).toBeVisible();

  // Whoever comes back to the session finds them at once.
  const again = await show(<Diff from="m2" />);
  expect(again.textContent).toBe('b.ts');
});
