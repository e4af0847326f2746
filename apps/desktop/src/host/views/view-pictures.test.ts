import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Session } from '../chromium/devtools-pipe';
import { viewPictures } from './view-pictures';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('pictures are asked for ever less often until one of the wanted size has come, and anew for each document', async () => {
  const heard = new Map<string, (params: unknown) => void>();
  let asked = 0;
  const page = {
    on: (event: string, listener: (params: unknown) => void) => heard.set(event, listener),
    async send(method: string) {
      if (method !== 'Page.startScreencast') return;
      asked += 1;
      throw new Error('Another document takes over');
    },
  };
  const shown = vi.fn();
  const pictures = viewPictures(page as unknown as Session, () => 2, shown);
  const arrives = (deviceWidth: number, drawn = deviceWidth) => {
    const png = Buffer.alloc(24, 0x89);
    png.writeUInt32BE(2 * drawn, 16);
    png.writeUInt32BE(600, 20);
    const data = png.toString('base64');
    heard.get('Page.screencastFrame')?.({ data, metadata: { deviceWidth, deviceHeight: 300 }, sessionId: 1 });
  };
  const askedWithin = async (time: number) => {
    const before = asked;
    await vi.advanceTimersByTimeAsync(time);
    return asked - before;
  };

  void pictures.start({ width: 400, height: 300 });
  expect(await askedWithin(1000)).toBe(2);
  arrives(800);
  expect(await askedWithin(2000)).toBe(1);
  // The page has its size, but was drawn in another.
  arrives(400, 40);
  expect(shown).not.toHaveBeenCalled();
  expect(await askedWithin(400)).toBe(1);
  arrives(400);
  expect(shown).toHaveBeenCalledTimes(1);
  expect(await askedWithin(10_000)).toBe(0);

  heard.get('Page.frameNavigated')?.({ frame: { id: 'inner', parentId: 'main' } });
  expect(await askedWithin(1000)).toBe(0);
  heard.get('Page.frameNavigated')?.({ frame: { id: 'main' } });
  expect(await askedWithin(400)).toBe(1);
  pictures.stop();
  expect(await askedWithin(10_000)).toBe(0);
});
