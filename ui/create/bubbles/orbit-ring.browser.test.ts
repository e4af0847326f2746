/*
 * Runs a real Scene with a single choice and compares its transform over time, to see that the
 * ring turns and that it comes to rest once the scene reports something near.
 */
import { expect, test } from 'vitest';
import { Scene } from '../scene/scene';
import { OrbitRing } from './orbit-ring';

test('the choices around a bubble circle until the pointer comes near', async () => {
  const scene = new Scene();
  const choice = document.createElement('button');
  const ring = new OrbitRing(scene, 'fox', [choice]);
  ring.show(true);
  const place = () => choice.style.transform;
  const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const movesIn = async (ms: number) => {
    const before = place();
    await wait(ms);
    return place() !== before;
  };
  // The transform also contains the scale of the ring's appearance, so a change right after show
  // would not prove that it turns.
  await wait(500);
  expect(await movesIn(200)).toBe(true);
  scene.setNear({ id: 'fox', angle: 0, strength: 1 });
  // Polled, because the ring slows down gradually instead of stopping at once.
  await expect.poll(() => movesIn(200)).toBe(false);
  ring.end();
  scene.end();
});
