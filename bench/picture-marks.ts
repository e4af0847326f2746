import type { Page } from 'playwright';
import sharp from 'sharp';
import { withBenchPage } from './bench-page';
import { percentile } from './measure';

export interface MoveFigures {
  /** Share of the moves that were on screen in the next frame. */
  inNextFrame: number;
  /** Frames that showed one, in milliseconds. */
  p95: number;
  longest: number;
}

export interface PictureMarksFigures {
  mouse: MoveFigures;
  /** With pressure. */
  pen: MoveFigures;
  /** Milliseconds of a fill, the first and a later one, and of copying the picture's pixels. */
  fill: { first: number; next: number; copy: number };
  /** Milliseconds for the parts of a message, and the longest time for which the page stood still meanwhile. */
  parts: { plain: PartsFigures; drawn: PartsFigures; zones: PartsFigures };
}

interface PartsFigures {
  time: number;
  longest: number;
  parts: number;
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
    return {
      mouse: await measureStroke(page, 'mouse', samples),
      pen: await measureStroke(page, 'pen', samples),
      fill: await call('measureFill', photo),
      parts: {
        plain: await call('measureParts', photo, 8, 'none'),
        drawn: await call('measureParts', photo, 4, 'drawing'),
        zones: await call('measureParts', photo, 2, 'zones'),
      },
    };
  });
}

/** One long stroke, a sample for each frame. */
async function measureStroke(page: Page, pointerType: 'mouse' | 'pen', samples: number): Promise<MoveFigures> {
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
  return {
    inNextFrame: times.filter((time) => time < 1.5 * FRAME).length / Math.max(1, times.length),
    p95: percentile(times, 0.95),
    longest: percentile(times, 1),
  };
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
