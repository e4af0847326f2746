import { expect, test } from 'vitest';
import { sendWindowEvent } from './lib/window-events';
import { skipFadesBetweenThemes } from './theme';

test('buttons show a new theme at once', async () => {
  skipFadesBetweenThemes();
  const { dataset } = document.documentElement;
  dataset.varnokTheme = 'light';
  const button = document.createElement('button');
  button.className = 'button';
  button.innerHTML = '<span class="button">Send</span>';
  document.body.append(button);
  const colors = () => [button, ...button.children].map((element) => getComputedStyle(element).color);
  const light = colors();
  dataset.varnokTheme = 'dark';
  sendWindowEvent('varnok-theme');
  await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
  const soon = colors();
  await Promise.all(document.getAnimations().map(({ finished }) => finished));
  expect([soon, light]).toEqual([colors(), expect.not.arrayContaining(soon)]);
  button.remove();
  delete dataset.varnokTheme;
});
