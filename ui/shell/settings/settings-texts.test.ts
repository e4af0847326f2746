import type { AppshotStatus, UpdateState } from '@varnok/desktop/shared/desktop-records';
import { expect, test } from 'vitest';
import { updateStatusText } from './about';
import { deviceLabel } from './account/account-requests';
import { appshotStatusText } from './appshots';
import { entryOf } from './code/mcp-form';

const MINUTE = 60_000;
const now = Date.UTC(2027, 0, 5);
const update = (status: UpdateState['status'], minutesAgo: number | null = null, version: string | null = null) => ({
  status,
  version,
  checkedAt: minutesAgo === null ? null : now - minutesAgo * MINUTE,
});

test.each([
  [null, 'Updates are off'],
  [update('idle', 5), ''],
  [update('current'), ''],
  [update('current', 0.4), 'Up to date · checked just now'],
  [update('current', 5), 'Up to date · checked 5 minutes ago'],
  [update('current', 100), 'Up to date · checked 2 hours ago'],
  [update('current', 2160), 'Up to date · checked 2 days ago'],
  [update('downloading'), 'Downloading the update…'],
  [update('downloading', 1, '2.1.0'), 'Downloading 2.1.0…'],
  [update('ready', 1, '2.1.0'), 'Version 2.1.0 is ready to install'],
  [update('error', 1), 'Could not check for updates'],
])('updates that stand at %j read "%s"', (state, text) => {
  expect(updateStatusText(state, { development: false }, now)).toBe(text);
});

test.each<[AppshotStatus, 'double-alt' | 'ctrl-alt-space', string]>([
  [{ state: 'ready' }, 'double-alt', 'Press both Alt keys with the window you want to share in front.'],
  [{ state: 'ready' }, 'ctrl-alt-space', 'Press Ctrl+Alt+Space with the window you want to share in front.'],
  [{ state: 'failed', error: 'Another program has the shortcut.' }, 'double-alt', 'Another program has the shortcut.'],
  [{ state: 'failed' }, 'double-alt', 'The shortcut is not working.'],
])('appshots at %j with %s: "%s"', (status, shortcut, text) => {
  expect(appshotStatusText(status, shortcut)).toBe(text);
});

test.each([
  ['', 'Unknown device'],
  ['Mozilla/5.0 (Windows NT 10.0) Chrome/120 Safari/537 Edg/120', 'Edge on Windows'],
  ['Mozilla/5.0 (X11; Linux x86_64; rv:1) Firefox/130', 'Firefox on Linux'],
  ['Mozilla/5.0 (Linux; Android 14) Chrome/120 Safari/537', 'Chrome on Android'],
  ['Mozilla/5.0 (iPad; CPU OS 17 like Mac OS X) Safari/605', 'Safari on iOS'],
  ['VadiZide/1.2 Linux', 'Varnok Code'],
  ['curl/8', 'Browser'],
])('the device "%s" is called %s', (agent, label) => {
  expect(deviceLabel(agent)).toBe(label);
});

test.each([
  ['remote', ' https://a.example/mcp ', { type: 'remote', url: 'https://a.example/mcp' }],
  ['local', '\nnpx\r\n\nserver\n  \n--all\n', { type: 'local', command: ['npx', 'server', '  ', '--all'] }],
] as const)('a %s server is saved as its fields say', (type, address, config) => {
  expect(JSON.parse(entryOf({ entry: '', guided: { type, address } }))).toEqual({ config });
});
