import { show } from '@varnok/shell/testing/show';
import { createRef, useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { FileToolbar, type FileViewState } from './file-toolbar';

function Pdf() {
  const [view, setView] = useState<FileViewState>({ zoom: 1, isEditing: false, find: undefined, thumbs: false });
  return (
    <div role="tabpanel">
      <FileToolbar
        file="/menu.pdf"
        folder="/"
        readOnly={false}
        info={undefined}
        modes={undefined}
        isPdf
        isZoomable
        view={view}
        change={(values) => setView((last) => ({ ...last, ...values }))}
        report={undefined}
        findField={createRef()}
        ask={() => {}}
        fail={() => {}}
      />
      <div className="file-papers" tabIndex={0} role="region" aria-label="PDF" />
    </div>
  );
}

test('a search that is closed leaves the keyboard in the document', async () => {
  await show(<Pdf />);
  for (const close of [
    () => userEvent.keyboard('{Escape}'),
    () => userEvent.click(page.getByRole('button', { name: 'Close search' })),
  ]) {
    await userEvent.click(page.getByRole('button', { name: 'Find in PDF' }));
    await expect.element(page.getByRole('searchbox', { name: 'Find in PDF' })).toHaveFocus();
    await close();
    await expect.element(page.getByRole('region', { name: 'PDF' })).toHaveFocus();
  }
});
