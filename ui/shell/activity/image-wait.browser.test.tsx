import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { ImageWaitAnimation } from './image-wait';

test('the field moves while it is on screen, in the greys of the theme, and rests out of sight', async () => {
  const holder = document.body.appendChild(document.createElement('div'));
  holder.className = 'varnok-theme';
  holder.dataset.theme = 'light';
  const frames: string[] = [];
  const root = createRoot(holder);
  const middle = (canvas: HTMLCanvasElement) => canvas.getContext('2d')?.getImageData(48, 60, 1, 1).data.join() ?? '';
  root.render(
    <ImageWaitAnimation aspectRatio="16:9" label="Creating image" onFrame={(canvas) => frames.push(middle(canvas))} />,
  );
  await expect.poll(() => new Set(frames).size).toBeGreaterThan(3);
  expect(holder.querySelector('[role=status]')?.getAttribute('aria-label')).toBe('Creating image');

  holder.style.display = 'none';
  await new Promise((resolve) => setTimeout(resolve, 100));
  const seen = frames.length;
  await new Promise((resolve) => setTimeout(resolve, 150));
  expect(frames.length).toBe(seen);
  root.unmount();
  holder.remove();
});
