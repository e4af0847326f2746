import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { startApplication } from './support/application';
import { startService } from './support/service';

/** The headless computer has no microphone; a tone takes its place. */
const plugIn = (page: Page) =>
  page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = async () => {
      const context = new AudioContext();
      const output = context.createMediaStreamDestination();
      const tone = new OscillatorNode(context);
      tone.connect(output);
      tone.start();
      return output.stream;
    };
  });

test('a recording that a reload cut off is recovered and written into the message', async () => {
  const heard: number[] = [];
  const service = await startService({
    engines: {
      transcribe: async ({ seconds }) => {
        heard.push(seconds);
        return 'Tidy up the orders page';
      },
    },
  });
  const application = await startApplication({ service, args: ['varnok://code'] });
  const { page } = application;
  try {
    const composer = page.getByRole('textbox', { name: 'Message Varnok Code' });
    await composer.waitFor();
    await plugIn(page);
    await page.getByRole('button', { name: 'Dictate message' }).click();
    await page.getByRole('img', { name: 'Microphone activity' }).waitFor();
    await page.waitForTimeout(2500);
    await page.reload();
    await page.getByText('A recording is ready to recover.').waitFor();
    await page.getByRole('button', { name: 'Recover recording' }).click();
    await expect.poll(() => composer.textContent()).toBe('Tidy up the orders page');
    // Whoever has dictated goes on behind what was said.
    await expect.poll(() => composer.evaluate((field) => field === document.activeElement)).toBe(true);
    await page.keyboard.type('!');
    await expect.poll(() => composer.textContent()).toBe('Tidy up the orders page!');
    expect(heard).toHaveLength(1);
    expect(heard[0]).toBeGreaterThanOrEqual(1);
  } finally {
    await application.close();
    await service.close();
  }
});
