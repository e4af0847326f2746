/*
 * Opens a large photo in the lightbox and measures marking it: how long frames take while the
 * pointer moves, what a flood fill costs, and how long the page stands still while visual parts
 * are built. `show` mounts the viewer, which keeps the marks in its own state; `watchMoves` then
 * observes it from outside. The other two measurements need no viewer and work on the photo they
 * are given.
 */
import '@varnok/shell/testing/stub-bridge';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import '@varnok/shell/kit/kit.css';
import { floodFillMask } from '@varnok/code/images/flood-fill';
import { ImageLightbox, type LightboxItem } from '@varnok/code/images/image-lightbox';
import { DEFAULT_MARK_STYLE, type MarkItem, type MarkPoint } from '@varnok/code/images/marks-record';
import { buildVisualParts } from '@varnok/code/images/visual-parts';
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { soon } from './moments';

const SIZE = { width: 6000, height: 4000 };
const mime = 'image/jpeg';

function Viewer({ photo }: { photo: string }) {
  const [item, setItem] = useState<LightboxItem>({ id: crypto.randomUUID(), name: 'photo.jpg', image: photo, mime });
  return (
    <ImageLightbox
      items={[item]}
      index={0}
      setIndex={() => undefined}
      close={() => undefined}
      updateMarks={(_, marks) => setItem((old) => ({ ...old, marks }))}
    />
  );
}

function show(photo: string) {
  createRoot(document.getElementById('root') ?? document.body).render(<Viewer photo={photo} />);
}

/**
 * Collects how long each frame took that shows a move of the pointer, up to the
 * next one. Timing tasks would say less: the browser lets them wait while it draws.
 */
function watchMoves(): number[] {
  const frames: number[] = [];
  let hasMoved = false;
  let shown: number | undefined;
  const frame = (now: number) => {
    // A frame is judged when the next one comes: if the pointer moved before the frame at 100 ms
    // and the next starts at 116, 16 is recorded. Frames without a move before them are left out.
    if (shown !== undefined) frames.push(now - shown);
    shown = hasMoved ? now : undefined;
    hasMoved = false;
    if (!stop.signal.aborted) requestAnimationFrame(frame);
  };
  const stop = new AbortController();
  const moved = () => {
    hasMoved = true;
  };
  window.addEventListener('pointermove', moved, { capture: true, signal: stop.signal });
  window.addEventListener('pointerup', () => stop.abort(), { capture: true, once: true });
  requestAnimationFrame(frame);
  // Still empty when returned; it fills while the pointer moves, until the button is released.
  return frames;
}

function timed(work: () => unknown): number {
  const from = performance.now();
  work();
  return performance.now() - from;
}

/**
 * The median: of 9 sorted times the one at index 4. It is less swayed by a single slow run than
 * the mean.
 */
const middleOf = (count: number, work: () => unknown) =>
  Array.from({ length: count }, () => timed(work)).toSorted((a, b) => a - b)[Math.floor(count / 2)] ?? Number.NaN;

async function measureFill(photo: string) {
  const image = new Image();
  image.src = `data:${mime};base64,${photo}`;
  await image.decode();
  const point: MarkPoint = [5000, 5000];
  const fill = () =>
    floodFillMask({ image, marks: [], point, style: DEFAULT_MARK_STYLE, tolerance: 128, source: 'image' });
  const pixels = new Uint8ClampedArray(4 * SIZE.width * SIZE.height).fill(7);
  // The first one only warms up.
  fill();
  // A ratio to copying 96,000,000 bytes, four for each pixel, so that the speed of the machine
  // largely cancels out.
  return middleOf(9, fill) / middleOf(9, () => pixels.slice());
}

const MARKS: Readonly<Record<string, MarkItem[]>> = {
  none: [],
  drawing: [{ kind: 'ink', points: Array.from({ length: 400 }, (_, at) => [at * 20, 5000 + ((at * 37) % 900)]) }],
  zones: [0, 1, 2].map((zone) => ({
    kind: 'rectangle',
    zone,
    points: [
      [zone * 1000, 0],
      [9000, 9000],
    ],
  })),
};

async function measureParts(photo: string, count: number, marks: string) {
  // An unknown name counts as no marks, and the pictures then carry no `marks` member at all.
  const items = MARKS[marks] ?? [];
  const pictures = Array.from({ length: count }, () => ({
    id: crypto.randomUUID(),
    mime,
    data: photo,
    name: 'photo.jpg',
    ...(items.length > 0 && { marks: { id: crypto.randomUUID(), ...SIZE, items } }),
  }));
  // One channel for all rounds: thousands of them would be what the page stands still for.
  const rounds = new MessageChannel();
  let longest = 0;
  let last = performance.now();
  // Each message posts the next, so the gap between two of them grows by whatever else keeps the
  // thread busy.
  rounds.port1.onmessage = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    rounds.port2.postMessage(null);
  };
  rounds.port2.postMessage(null);
  await buildVisualParts(pictures);
  // Gives a waiting round the chance to record the last gap before the port closes.
  await soon();
  rounds.port1.close();
  return longest;
}

Object.assign(window, { show, watchMoves, measureFill, measureParts });
