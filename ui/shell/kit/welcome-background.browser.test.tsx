import { defaultCodeAppearance } from '@varnok/desktop/shared/code-appearance';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { currentCodeAppearance, publishCodeAppearance } from '../lib/code-appearance';
import { onWindowEvent } from '../lib/window-events';
import { show } from '../testing/show';
import { pickGreetingTone } from './greeting-tone';
import { backgroundSources, WelcomeBackground } from './welcome-background';

const moonlit = { ...defaultCodeAppearance, background: 'moonlit-ocean' };
const importedFile = (format: 'webp' | 'webm') => ({
  ...defaultCodeAppearance,
  background: 'custom',
  imported: { id: 'a1', name: 'mine', format },
});

test('an imported file shows as what it is', () => {
  const address = '/code-background?id=a1';
  expect(backgroundSources(importedFile('webp'))).toEqual({ image: address });
  expect(backgroundSources(importedFile('webm'))).toEqual({ video: address });
  expect(backgroundSources(defaultCodeAppearance)).toEqual({});
});

const film = () => document.querySelector('video');

test('a video plays behind the greeting while the window is in front, until the user stops it', async () => {
  const onPause = vi.fn();
  await show(<WelcomeBackground appearance={moonlit} paused={false} onPause={onPause} />);
  await page.getByRole('button', { name: 'Pause background animation' }).click();
  expect(onPause).toHaveBeenCalledWith(true);
  // The click brought the page to the front.
  await expect.poll(() => film()?.paused).toBe(false);
});

test('behind a conversation it rests', async () => {
  await show(<WelcomeBackground appearance={moonlit} scene="conversation" paused={false} onPause={() => {}} />);
  expect(film()?.paused).toBe(true);
  expect(page.getByRole('button').query()).toBeNull();
});

test('the greeting stays readable on a light and on a dark picture', async () => {
  const picture = (color: string) =>
    `data:image/svg+xml,${encodeURIComponent(
      `<svg xmlns="http://www.w3.org/2000/svg" width="80" height="80"><path fill="${color}" d="M0 0h80v80H0z"/></svg>`,
    )}`;
  const place = await show(
    <div>
      <div className="picture">
        <img src={picture('#fff')} alt="" width="300" height="200" />
      </div>
      <div className="code-background-greeting" style={{ position: 'absolute', top: 20, left: 20 }}>
        <svg width="40" height="40" />
        <h1>What do you want to build?</h1>
      </div>
    </div>,
  );
  const container = place.querySelector<HTMLElement>('.picture');
  const greeting = place.querySelector<HTMLElement>('.code-background-greeting');
  const stop = container && pickGreetingTone(container);
  const tones = () => [greeting?.dataset.logoTone, greeting?.dataset.titleTone];
  await expect.poll(tones).toEqual(['graphite', 'graphite']);
  place.querySelector('img')?.setAttribute('src', picture('#222'));
  await expect.poll(tones).toEqual(['light', 'light']);
  stop?.();
  expect(tones()).toEqual([undefined, undefined]);
});

test('a published appearance is read again by whoever hears of it', () => {
  const seen: unknown[] = [];
  const stop = onWindowEvent('varnok-code-appearance', () => seen.push(currentCodeAppearance()));
  publishCodeAppearance(moonlit);
  stop();
  expect(seen).toEqual([moonlit]);
  document.documentElement.dataset.codeAppearance = '%';
  expect(currentCodeAppearance()).toEqual(defaultCodeAppearance);
});
