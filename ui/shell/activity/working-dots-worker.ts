import { createBlend, type DotBlend } from './dot-blend';
import type { Point, Situation } from './dot-motions';

/** How an indicator is drawn. */
export interface DotStyle {
  /** Device pixels per CSS pixel. */
  ratio: number;
  color: string;
  /** Reduced motion: a still picture. */
  reduced: boolean;
}

/** Ids count from 1; a canvas keeps its id for the life of the page. */
export type WorkingDotsMessage =
  | { type: 'canvas'; id: number; canvas: OffscreenCanvas }
  | ({ type: 'start'; id: number; mirror?: number; situation: Situation; size: number } & DotStyle)
  | ({ type: 'style'; id: number } & DotStyle)
  | { type: 'situation'; id: number; situation: Situation }
  | { type: 'stop'; id: number };

interface Indicator extends DotStyle {
  canvases: OffscreenCanvas[];
  blend: DotBlend;
  /** Side in CSS pixels. */
  size: number;
}

const canvases = new Map<number, OffscreenCanvas>();
const running = new Map<number, Indicator>();
let frame: number | undefined;

self.addEventListener('message', ({ data }: MessageEvent<WorkingDotsMessage>) => {
  if (receive(data)) frame ??= requestAnimationFrame(drawAll);
});

/** True when there is something to draw. */
function receive(message: WorkingDotsMessage): boolean {
  const { id } = message;
  switch (message.type) {
    case 'canvas':
      canvases.set(id, message.canvas);
      return false;
    case 'stop':
      running.delete(id);
      return false;
    case 'start': {
      const { mirror = 0, situation, size, ratio, color, reduced } = message;
      const own = canvases.get(id);
      if (!own) return false;
      const targets = [own, canvases.get(mirror)].filter((canvas) => canvas !== undefined);
      running.set(id, { canvases: targets, blend: createBlend(situation), size, ratio, color, reduced });
      return true;
    }
    case 'situation':
      running.get(id)?.blend.change(message.situation, performance.now());
      return running.has(id);
    case 'style': {
      const indicator = running.get(id);
      if (!indicator) return false;
      const { ratio, color, reduced } = message;
      Object.assign(indicator, { ratio, color, reduced });
      return true;
    }
  }
}

function drawAll(time: number) {
  frame = undefined;
  for (const indicator of running.values()) draw(indicator, time);
  if ([...running.values()].some(({ reduced }) => !reduced)) frame = requestAnimationFrame(drawAll);
}

function draw({ canvases: targets, blend, size, ratio, color, reduced }: Indicator, time: number) {
  const dots = [...blend.dotsAt(time, reduced)].sort((a, b) => a[2] - b[2]);
  const side = Math.round(size * ratio);
  for (const canvas of targets) {
    if (canvas.width !== side) {
      canvas.width = side;
      canvas.height = side;
    }
    const context = canvas.getContext('2d');
    if (!context) continue;
    context.setTransform(ratio, 0, 0, ratio, 0, 0);
    context.clearRect(0, 0, size, size);
    context.fillStyle = color;
    for (const dot of dots) drawDot(context, size, dot);
  }
}

function drawDot(context: OffscreenCanvasRenderingContext2D, size: number, [x, y, z]: Point) {
  const centre = size / 2;
  const reach = 0.44 * size;
  const depth = Math.min(1, Math.max(-1, z));
  context.beginPath();
  context.arc(centre + x * reach, centre - y * reach, 0.085 * size * (1 + 0.2 * depth), 0, 2 * Math.PI);
  context.fill();
}
