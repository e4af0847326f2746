import type { ChatUpload } from '@varnok/desktop/shared/service-records';
import { settled, show } from '@varnok/shell/testing/show';
import { useState } from 'react';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { ChatAttachmentCards } from './attachment-cards';

let change: (cards: { files: string[]; incoming: string[] }) => void = () => undefined;

function Cards() {
  const [{ files, incoming }, set] = useState({ files: ['a.md'], incoming: ['b.md', 'c.md'] });
  change = set;
  const uploads = files.map((name): ChatUpload => ({ id: name, name, kind: 'md' }));
  const actions = { open: () => undefined, remove: () => undefined };
  return <ChatAttachmentCards files={uploads} incoming={incoming} resetKey="new" locked={false} {...actions} />;
}

test('whoever has opened the list of further files still sees it when those on their way have come', async () => {
  await show(<Cards />);
  await page.getByText('+1 file').click();
  // One has arrived, and is attached a moment later.
  for (const files of [
    ['a.md', 'b.md'],
    ['a.md', 'b.md', 'c.md'],
  ])
    await settled(() => change({ files, incoming: [] }));
  await expect.element(page.getByRole('button', { name: 'Open c.md' })).toBeVisible();
});
