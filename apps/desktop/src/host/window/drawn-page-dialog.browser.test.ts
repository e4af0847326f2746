import { expect, test } from 'vitest';
import { cdp, userEvent } from 'vitest/browser';
import { keepKeysFromPage } from './drawn-dialog';
import { drawPageDialog } from './drawn-page-dialog';

keepKeysFromPage();

test('Enter that chooses a word of an input method does not answer a page yet', async () => {
  document.body.innerHTML = '<div data-view="tab" tabindex="0"></div>';
  document.querySelector<HTMLElement>('[data-view]')?.focus();
  const dialog = drawPageDialog('tab', { type: 'prompt', site: 'menu.example', message: 'Which soup?', text: '' });
  await cdp().send('Input.imeSetComposition', { text: 'しる', selectionStart: 2, selectionEnd: 2 });
  await userEvent.keyboard('{Enter}');
  await cdp().send('Input.insertText', { text: '汁' });
  await userEvent.keyboard('{Enter}');
  expect(await dialog.answer).toEqual({ accept: true, texts: ['汁'] });
});
