import { expect, test } from 'vitest';
import { shortcut } from './shortcuts';

const none = { code: '', ctrlKey: false, metaKey: false, altKey: false, shiftKey: false, isComposing: false };
const control = { ctrlKey: true };

test.each([
  [{ key: 'w', ...control }, false, 'closeTab'],
  [{ key: 'W', ...control, shiftKey: true }, false, undefined],
  [{ key: 'w', ...control, altKey: true }, false, undefined],
  [{ key: 'w', ...control, metaKey: true }, false, undefined],
  [{ key: 'w', ...control }, true, undefined],
  [{ key: 'w', metaKey: true }, true, 'closeTab'],
  [{ key: 'R', ...control, shiftKey: true }, false, 'forceReload'],
  [{ key: '+', ...control, shiftKey: true }, false, 'zoomIn'],
  [{ key: ')', code: 'Digit0', ...control, shiftKey: true }, false, 'resetZoom'],
  [{ key: 'F', ...control, shiftKey: true }, false, 'toggleCanvas'],
  [{ key: 'j', ...control, isComposing: true }, false, undefined],
])('%o on macOS %s', (press, mac, action) => {
  expect(shortcut({ ...none, ...press }, mac)).toBe(action);
});
