import sharp from 'sharp';
import { expect, test } from 'vitest';
import { toJpeg } from './to-jpeg';

test('pictures are scaled down only, and transparent ones turn white', async () => {
  const clear = { r: 0, g: 0, b: 0, alpha: 0 };
  const png = await sharp({ create: { width: 300, height: 100, channels: 4, background: clear } })
    .png()
    .toBuffer();
  const small = await sharp(await toJpeg(png, 150, 88))
    .raw()
    .toBuffer({ resolveWithObject: true });
  expect(small.info).toMatchObject({ width: 150, height: 50, channels: 3 });
  expect(small.data[0]).toBeGreaterThan(250);
  expect(await sharp(await toJpeg(png, 2560, 88)).metadata()).toMatchObject({ format: 'jpeg', width: 300 });
  await expect(toJpeg(Buffer.from('no picture'), 100, 88)).rejects.toThrow();
});
