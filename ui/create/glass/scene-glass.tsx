import { useCallback } from 'react';
import { threadCurve } from '../scene/connection-curve';
import type { Scene } from '../scene/scene';
import { useStudio } from '../studio';
import { GlassCanvas } from './glass-canvas';

/** Smaller ones can't be seen and would only cost. */
const isThere = ({ halfHeight }: { halfHeight: number }) => halfHeight > 0.1;

/** Bubbles, threads, packets and the way out of a thread: one body of glass under everything. */
export function SceneGlass({ light }: { light: boolean }) {
  const { scene } = useStudio();
  const frame = useCallback(() => sceneFrame(scene), [scene]);
  return <GlassCanvas light={light} frame={frame} canBeCoarse />;
}

function sceneFrame({ view, bodies, packets, threads, controls, tip, centres }: Scene) {
  const source = tip && centres.get(tip.source);
  const drawnOut = tip && source ? [threadCurve(source, tip, !bodies.has(tip.source))] : [];
  return {
    view,
    grid: view,
    frost: 0,
    shapes: {
      bodies: [...bodies.values(), ...packets.values()].filter(isThere),
      threads: [...threads.values(), ...drawnOut],
      controls: [...controls.values()].filter(isThere),
    },
  };
}
