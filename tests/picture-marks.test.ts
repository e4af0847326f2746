import type { UserMessage } from '@varnok/desktop/shared/session-records';
import type { Page } from 'playwright';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { open } from './support/test-workspace';

/** As large as a photo, which takes its time to be stored. */
const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
const picture = sharp({ create: { width: 900, height: 600, channels: 3, background: '#4080c0', noise } }).png();

/** Presses, moves and releases at hundredths of the open picture's size. */
async function drag(page: Page, ...places: [x: number, y: number][]) {
  const box = await page.locator('.lightbox-picture').boundingBox();
  if (!box) throw new Error('No picture is open');
  const at = ([x, y]: [number, number]) => [box.x + (x * box.width) / 100, box.y + (y * box.height) / 100] as const;
  await page.mouse.move(...at(places[0] ?? [0, 0]));
  await page.mouse.down();
  for (const place of places) await page.mouse.move(...at(place));
  await page.mouse.up();
}

/** The files of the next message, as the agent gets them. */
const nextMessage = (page: Page) =>
  page.evaluateHandle(() => {
    const files = new Promise<UserMessage['files']>((resolve) => {
      window.varnokDesktop.code.onEvent((_, data) => {
        const { view } = data as { view?: { messages?: UserMessage[] } };
        const sent = view?.messages?.find(({ type }) => type === 'user');
        if (sent) resolve(sent.files);
      });
    });
    return { files };
  });

test('a marked picture reaches the agent with its zones and drawing, and comes back with a rewind', async () => {
  const { page, composer } = await open({ again: true, steps: [{ text: 'I see it.' }] });
  const buffer = await picture.toBuffer();
  await page.locator('input[type="file"]').setInputFiles({ name: 'form.png', mimeType: 'image/png', buffer });
  await page.getByRole('button', { name: 'Open Image 1: form.png' }).click();
  await page.getByRole('button', { name: 'Rectangle' }).click();
  await drag(page, [10, 10], [50, 60]);
  await page.getByRole('button', { name: 'Draw', exact: true }).click();
  await drag(page, [60, 60], [70, 65], [80, 60]);
  await page.getByRole('button', { name: 'Zone A' }).click();
  await page.getByRole('button', { name: 'Insert reference' }).click();
  await page.keyboard.type(' is too wide');
  await expect.poll(() => composer.innerText()).toContain('Zone A in Image 1');

  // Marks are never lost, not even the last one.
  await page.reload();
  await page.getByRole('button', { name: 'Open Image 1: form.png, marked' }).waitFor();
  await composer.click();
  const sent = await nextMessage(page);
  await page.keyboard.press('Enter');
  await page.getByText('I see it.').waitFor();
  const files = (await sent.evaluate(({ files: sending }) => sending)) ?? [];
  const [original, crop, drawing, index] = files;
  expect(original?.data).toBe(buffer.toString('base64'));
  const sizes = await Promise.all(
    [crop, drawing].map((file) => sharp(Buffer.from(file?.data ?? '', 'base64')).metadata()),
  );
  expect(sizes.map(({ width, height }) => [width, height].map((side) => Math.round(side / 10)))).toEqual([
    [36, 30],
    [90, 60],
  ]);
  const text = Buffer.from(index?.uri?.split(',')[1] ?? '', 'base64').toString();
  expect(text).toContain('Visual part 2: Zone A of Image 1, a rectangle selection.');
  expect(text.match(/^Drawing on .*/gm)).toEqual(['Drawing on Image 1: Brush (1): #652BDA, 100% opacity, 8 px.']);

  await page.getByRole('button', { name: 'Zone A in Image 1', exact: true }).click();
  await page.getByRole('dialog', { name: 'form.png' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Rewind to this message' }).click({ force: true });
  await page.getByRole('button', { name: 'Open Image 1: form.png, marked' }).click();
  await page.getByRole('button', { name: 'Zone A', exact: true }).waitFor();

  // A picture that came back can be marked and sent like any other.
  await page.keyboard.press('3');
  await drag(page, [20, 80], [40, 80]);
  await page.keyboard.press('Escape');
  await composer.press('Enter');
  await page.getByRole('img', { name: 'Marked image' }).waitFor();
});
