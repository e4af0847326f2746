import { settled, show } from '@varnok/shell/testing/show';
import { useState } from 'react';
import { expect, test } from 'vitest';
import { stubHost } from '../testing/stub-host';
import { FilesTab } from './files-tab';

test('the list is read anew when it comes up, and when the agent has changed files', async () => {
  const host = stubHost();
  const list = (name: string) => {
    host.answers['files.find'] = [{ path: name, uri: `file:///shop/${name}` }];
  };
  let set: (news: { active: boolean; revision: string }) => void = () => undefined;
  function Page() {
    const [news, setNews] = useState({ active: true, revision: '1' });
    set = setNews;
    return <FilesTab id="tab_files" folder="/shop" openFile={() => {}} openURL={() => {}} {...news} />;
  }
  list('raw.csv');
  const page = await show(<Page />);
  await expect.poll(() => page.textContent).toContain('raw.csv');
  list('moved.csv');
  await settled(() => set({ active: true, revision: '2' }));
  await expect.poll(() => page.textContent).toContain('moved.csv');
  list('edited.csv');
  await settled(() => set({ active: false, revision: '3' }));
  expect([page.textContent, host.asked('files.find').length]).toEqual([expect.stringContaining('moved.csv'), 2]);
  await settled(() => set({ active: true, revision: '3' }));
  await expect.poll(() => page.textContent).toContain('edited.csv');
  expect(host.asked('files.find')).toEqual(Array(3).fill({ directory: '/shop', query: '', fresh: true }));
});
