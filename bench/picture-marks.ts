import type { Page } from 'playwright';
import sharp from 'sharp';
import { withBenchPage } from './bench-page';
import { measurePlainText } from './plain-text';

interface PictureMarksFigures {
  /** Share of the moves that were on screen in the next frame. */
  mouse: number;
  /** The same, with pressure. */
  pen: number;
  /** How many times longer a fill takes than copying the picture's pixels. */
  fill: number;
  /** The longest time that the page stands still while the parts of a message are made, by work for plain text. */
  standstill: number;
}

const SIZE = { width: 6000, height: 4000 };
/** At 60 frames a second. */
const FRAME = 1000 / 60;

/** Draws on, fills and sends pictures of 6,000 by 4,000 pixels. */
export async function measurePictureMarks(samples = 1000): Promise<PictureMarksFigures> {
  const photo = (await grainyPhoto()).toString('base64');
  return withBenchPage('picture-marks', async (page) => {
    const call = <T>(name: string, ...values: unknown[]): Promise<T> =>
      page.evaluate(([own, args]) => Reflect.apply(Reflect.get(window, own), undefined, args), [name, values] as const);
    await call('show', photo);
    await page.waitForSelector('.lightbox-picture > img');
    await page.keyboard.press('3');
    await page.waitForSelector('.drawing-surface');
    const plain = await measurePlainText(page);
    return {
      mouse: await measureStroke(page, 'mouse', samples),
      pen: await measureStroke(page, 'pen', samples),
      fill: await call('measureFill', photo),
      standstill:
        Math.max(
          await call('measureParts', photo, 8, 'none'),
          await call('measureParts', photo, 4, 'drawing'),
          await call('measureParts', photo, 2, 'zones'),
        ) / plain.work,
    };
  });
}

/** One long stroke, a sample for each frame. */
async function measureStroke(page: Page, pointerType: 'mouse' | 'pen', samples: number): Promise<number> {
  const frames = await page.evaluateHandle(() => (Reflect.get(window, 'watchMoves') as () => number[])());
  const devtools = await page.context().newCDPSession(page);
  const send = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', at: number) =>
    devtools.send('Input.dispatchMouseEvent', {
      type,
      x: 250 + ((at * 7) % 600),
      y: 420 + 150 * Math.sin(at / 23),
      button: 'left',
      buttons: 1,
      clickCount: 1,
      pointerType,
      force: 0.5 + 0.4 * Math.sin(at / 9),
    });
  await send('mousePressed', 0);
  for (let at = 1; at <= samples; at += 1) await send('mouseMoved', at);
  await send('mouseReleased', samples);
  const times = await frames.evaluate((all) => all.splice(0));
  return times.filter((time) => time < 1.5 * FRAME).length / Math.max(1, times.length);
}

/** As large a file as a photo of this size has. */
async function grainyPhoto(): Promise<Buffer> {
  const grain = { type: 'gaussian' as const, mean: 128, sigma: 30 };
  const small = { width: SIZE.width / 4, height: SIZE.height / 4, channels: 3 as const, noise: grain };
  return sharp({ create: { ...small, background: '#808080' } })
    .resize(SIZE.width, SIZE.height)
    .jpeg({ quality: 88 })
    .toBuffer();
}
