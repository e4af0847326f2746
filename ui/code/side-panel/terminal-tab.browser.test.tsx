import { bytesToBase64 } from '@varnok/shell/lib/base64';
import { persistent } from '@varnok/shell/lib/storage';
import { settled, show } from '@varnok/shell/testing/show';
import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { WorkspaceScreen } from '../code-app';
import { createWorkspace } from '../create-workspace';
import { stubHost } from '../testing/stub-host';

test('a terminal runs on while another product is shown, and ends with its tab or the page', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  host.answers['terminal.open'] = { id: 'term_1' };
  persistent.writeJson('varnok-code-active', { folder: '/shop', session: 'a' });
  const workspace = createWorkspace();
  let turn: (product: 'code' | 'chat') => void = () => undefined;
  function Application() {
    const [product, setProduct] = useState('code');
    turn = setProduct;
    return product === 'code' && <WorkspaceScreen workspace={workspace} user={{ name: 'Ines Falk', image: null }} />;
  }
  const write = (text: string) =>
    host.event('terminal.data', { id: 'term_1', data: bytesToBase64(new TextEncoder().encode(text)) });

  const place = await show(<Application />);
  place.style.height = '100vh';
  await expect.poll(() => workspace.store.getState().starting).toBe(false);
  await settled(() => workspace.panels.openTab({ kind: 'terminal' }));
  const screen = page.getByRole('tabpanel', { name: 'Terminal' });
  await expect.poll(() => place.querySelector('.xterm-rows')).not.toBeNull();
  write('listening ');
  await settled(() => turn('chat'));
  write('on 3000');
  await settled(() => turn('code'));
  await expect.element(screen).toHaveTextContent('listening on 3000');
  expect([host.asked('terminal.open').length, host.asked('terminal.close')]).toEqual([1, []]);

  // Nothing is taken down when the page is loaded anew: it is simply gone.
  window.dispatchEvent(new Event('pagehide'));
  expect(host.asked('terminal.close')).toEqual([{ id: 'term_1' }]);
  await settled(workspace.panels.closeActiveTab);
  expect(host.asked('terminal.close')).toHaveLength(2);
});

/** One that takes its time to start, or not to. */
async function openSlowTerminal() {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  let opened: (answer: { id: string }) => void = () => undefined;
  let fail: (reason: Error) => void = () => undefined;
  host.answers['terminal.open'] = new Promise((resolve, reject) => ([opened, fail] = [resolve, reject]));
  persistent.writeJson('varnok-code-active', { folder: '/shop', session: 'a' });
  const workspace = createWorkspace();
  await show(<WorkspaceScreen workspace={workspace} user={{ name: 'Ines Falk', image: null }} />);
  await expect.poll(() => workspace.store.getState().starting).toBe(false);
  await settled(() => workspace.panels.openTab({ kind: 'terminal' }));
  return { host, opened, fail };
}

test('what is typed while a terminal starts arrives in it, in order', async () => {
  const { host, opened } = await openSlowTerminal();
  await userEvent.keyboard('rm{Control>}u{/Control}cd sr{Tab}{Enter}git ');
  opened({ id: 'term_1' });
  await expect.poll(() => document.activeElement?.closest('.term-screen')).toBeTruthy();
  await userEvent.keyboard('st');
  const written = () => host.asked('terminal.write').map((params) => params?.data);
  await expect.poll(written).toEqual(['rm\x15cd sr\t\rgit ', 's', 't']);
  expect(document.querySelector('.terminal-start')).toBeNull();
});

test('the keyboard stays at a terminal that could not start', async () => {
  const { fail } = await openSlowTerminal();
  await expect.element(page.getByRole('textbox', { name: 'Terminal' })).toHaveFocus();
  fail(new Error('The folder /shop no longer exists.'));
  await expect.element(page.getByText('The folder /shop no longer exists.')).toBeVisible();
  await expect.element(page.getByRole('tab', { name: 'Terminal' })).toHaveFocus();
});
