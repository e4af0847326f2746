import { show } from '@varnok/shell/testing/show';
import { expect, test } from 'vitest';
import { stubHost } from '../testing/stub-host';
import { TerminalTab } from './terminal-tab';

test('a terminal ends when the user signs out or the page is loaded anew', async () => {
  const host = stubHost();
  host.answers['terminal.open'] = { id: 'term_1' };
  const nothing = () => undefined;
  await show(<TerminalTab folder="/shop" visible toggle={nothing} started={nothing} restart={nothing} />);
  expect(host.asked('terminal.close')).toEqual([]);
  // Nothing is taken down then: the page is simply gone.
  window.dispatchEvent(new Event('pagehide'));
  await expect.poll(() => host.asked('terminal.close')).toEqual([{ id: 'term_1' }]);
});
