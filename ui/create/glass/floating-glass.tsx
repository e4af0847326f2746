import { useCallback } from 'react';
import type { Scene } from '../scene/scene';
import { useStudio } from '../studio';
import { GlassCanvas } from './glass-canvas';

const STAGE = { x: 0, y: 0, scale: 1 };

/** What floats over the bubbles: the ring of actions, the settings, the hint of an empty canvas. */
export function FloatingGlass({ light }: { light: boolean }) {
  const { scene } = useStudio();
  const frame = useCallback(() => floatingFrame(scene), [scene]);
  return <GlassCanvas light={light} frame={frame} />;
}

function floatingFrame({ view, floating }: Scene) {
  const bodies = [...floating.values()].map((body) => ({ ...body, angle: 0, strength: 0 }));
  // Without anything there, a moved view makes no difference.
  const grid = bodies.length > 0 ? view : STAGE;
  return { view: STAGE, grid, frost: 1, shapes: { bodies, threads: [], controls: [] } };
}
