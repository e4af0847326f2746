import { expect, test } from 'vitest';
import { placeMenu } from './menu-placement';

const view = { width: 1000, height: 600 };
const menu = { width: 200, height: 300 };
const anchor = (top: number) => ({ rect: { left: 400, right: 500, top, bottom: top + 30 } });

test.each([
  ['opens at the pointer', { x: 300, y: 100 }, [300, 100]],
  ['opens to the left near the right edge and upwards near the bottom', { x: 900, y: 500 }, [700, 200]],
  ['never leaves the window', { x: 100, y: 310 }, [100, 10]],
  ['hangs below its anchor', { ...anchor(100), align: 'start' }, [400, 134]],
  ['ends where its anchor ends', { ...anchor(100), align: 'end' }, [300, 134]],
  ['goes above when there is no room below', { ...anchor(450), align: 'start' }, [400, 146]],
  ['stays below when there is room on neither side', { ...anchor(290), align: 'start' }, [400, 292]],
] as const)('%s', (_, place, [left, top]) => {
  expect(placeMenu(place, menu, view)).toMatchObject({ left, top });
});

test('a menu taller than the window begins 8 pixels from the top', () => {
  expect(placeMenu({ x: 300, y: 100 }, { width: 200, height: 900 }, view).top).toBe(8);
});
