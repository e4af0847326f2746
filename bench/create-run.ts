import type { MakePicture } from '@varnok/service/results/picture';
import sharp from 'sharp';
import { APP_ORIGIN, startApplication } from '../tests/support/application';
import { startService } from '../tests/support/service';
import { percentile } from './measure';

const PICTURES = 12;

/** What the page waits at most before it asks whether a picture is there, in milliseconds. */
const PAUSE = 700;

/**
 * From a picture's leaving the model server until it is in its bubble, of 20 pictures 19, by that pause
 * and a plain request that loads and draws the same picture.
 */
export async function measureCreateRun(): Promise<number> {
  const size = { width: 1024, height: 1024 };
  const drawn = sharp({ create: { ...size, channels: 3, background: 'teal' } }).png();
  const content = await drawn.toBuffer();
  let left = 0;
  const picture: MakePicture = async () => {
    left = Date.now();
    return { content, mime: 'image/png', ...size };
  };
  const service = await startService({ engines: { picture } });
  const application = await startApplication({ service });
  try {
    const { page } = application;
    await page.setViewportSize({ width: 1280, height: 800 });
    // Nothing is on its way for long, and the ring stands still.
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await page.goto(`${APP_ORIGIN}/create`);
    await page.getByText('Right-click anywhere').waitFor();
    const choose = (name: string) => page.getByRole('button', { name, exact: true }).click();
    await page.mouse.click(500, 300, { button: 'right' });
    await choose('Instruction');
    await page.locator('textarea:focus').fill('A harbour');
    await page.keyboard.press('Escape');
    const outline = await page.locator('.create-wendle-fallback').boundingBox();
    if (!outline) throw new Error('The bubble is not there');
    await page.mouse.move(outline.x + outline.width - 2, outline.y + outline.height / 2);
    await page.mouse.down();
    await page.mouse.move(900, 400, { steps: 4 });
    await page.mouse.up();
    await choose('Image');
    const times: number[] = [];
    const plain: number[] = [];
    let address = '';
    page.on('response', (response) => {
      if (response.url().includes('/api/chat/files/')) address = response.url();
    });
    for (let at = 0; at < PICTURES; at += 1) {
      const before = left;
      await choose('Generate');
      while (left === before) await page.waitForTimeout(5);
      await page.locator('.create-photo-preview canvas[style]').waitFor();
      times.push(Date.now() - left);
      plain.push(PAUSE + (await page.evaluate(loadAndDraw, address)));
      await choose('Image actions');
    }
    return percentile(times, 0.95) / percentile(plain, 0.95);
  } finally {
    await application.close();
    await service.close();
  }
}

/** Runs in the page; answers the milliseconds. */
async function loadAndDraw(address: string): Promise<number> {
  const from = performance.now();
  const picture = await createImageBitmap(await (await fetch(address, { cache: 'no-store' })).blob());
  const canvas = document.body.appendChild(document.createElement('canvas'));
  Object.assign(canvas, { width: picture.width, height: picture.height });
  canvas.getContext('2d')?.drawImage(picture, 0, 0);
  await new Promise(requestAnimationFrame);
  const time = performance.now() - from;
  canvas.remove();
  return time;
}
