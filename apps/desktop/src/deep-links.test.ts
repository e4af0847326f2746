/*
 * Feeds argument lists to deepLink: only the first link counts, its path is dropped, and unlisted
 * hosts, escaped queries or unparsable addresses give undefined.
 */
import { expect, test } from 'vitest';
import { deepLink } from './deep-links';

test.each([
  [['varnok', 'varnok://chat?c=42'], '/chat?c=42'],
  [['--flag', 'varnok://chat/anything?c=42'], '/chat?c=42'],
  [['varnok://code'], '/code'],
  [['varnok://chat?c=4%202'], undefined],
  [['varnok://CHAT'], undefined],
  [['varnok://settings', 'varnok://chat'], undefined],
  [['varnok://canvas/cnv_0123456789ab'], undefined],
  [['varnok://[', '/home/me'], undefined],
  [['https://chat'], undefined],
])('%o', (args, route) => {
  expect(deepLink(args)).toBe(route);
});
