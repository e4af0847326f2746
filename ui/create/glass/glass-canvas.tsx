import { useNewest } from '@varnok/shell/lib/newest';
import { useEffect, useRef } from 'react';
import type { Scene } from '../scene/scene';
import { useStudio } from '../studio';
import { createGlassRenderer, type GlassFrame, type GlassRenderer } from './glass-renderer';
import './glass-canvas.css';

interface GlassCanvasProps {
  light: boolean;
  /** What is to be seen now. */
  frame: () => Omit<GlassFrame, 'size' | 'light' | 'isCoarse'>;
  /** May have fewer pixels while it moves, should the browser not keep up. */
  canBeCoarse?: boolean;
}

/** All of the stage's canvases, or the plain outlines stand in. */
const CANVASES = 2;
/** So long after the last movement the glass is drawn as fine as it can be. */
const RESTS_MS = 160;

/** A canvas of glass over the whole stage. A frame that looks like the last one is not drawn. */
export function GlassCanvas({ light, frame, canBeCoarse = false }: GlassCanvasProps) {
  const { scene } = useStudio();
  const canvas = useRef<HTMLCanvasElement>(null);
  const isLight = useNewest(light);

  useEffect(() => {
    const element = canvas.current;
    if (!element) return undefined;
    let renderer: GlassRenderer | undefined;
    let drawn: string | undefined;
    const begin = () => {
      renderer = createGlassRenderer(element);
      drawn = undefined;
      setReady(scene, element, renderer !== undefined);
      scene.redraw();
    };
    const lose = (event: Event) => {
      // Otherwise it would not come back.
      event.preventDefault();
      renderer = undefined;
      setReady(scene, element, false);
    };
    element.addEventListener('webglcontextlost', lose);
    element.addEventListener('webglcontextrestored', begin);
    begin();
    let resting: ReturnType<typeof setTimeout>;
    let isCoarse = false;
    const refine = () => {
      isCoarse = false;
      drawn = undefined;
      scene.redraw();
    };
    const stop = scene.paint(() => {
      if (!renderer) return;
      const next = { ...frame(), size: scene.size, light: isLight() };
      const key = JSON.stringify(next);
      if (key === drawn) return;
      // What just appeared is drawn as it will stay.
      isCoarse ||= canBeCoarse && scene.isLate && drawn !== undefined;
      drawn = key;
      renderer.draw({ ...next, isCoarse });
      clearTimeout(resting);
      if (isCoarse) resting = setTimeout(refine, RESTS_MS);
    });
    return () => {
      stop();
      clearTimeout(resting);
      element.removeEventListener('webglcontextlost', lose);
      element.removeEventListener('webglcontextrestored', begin);
      renderer?.dispose();
      setReady(scene, element, false);
      // The browser keeps a few contexts only and takes the oldest. One that is drawn anew in place stays.
      queueMicrotask(() => {
        if (!element.isConnected) element.getContext('webgl')?.getExtension('WEBGL_lose_context')?.loseContext();
      });
    };
  }, [scene, frame, canBeCoarse, isLight]);
  useEffect(() => {
    if (light !== undefined) scene.redraw();
  }, [scene, light]);

  return <canvas ref={canvas} className="create-glass" aria-hidden="true" />;
}

function setReady(scene: Scene, canvas: HTMLCanvasElement, isReady: boolean): void {
  canvas.dataset.ready = String(isReady);
  const stage = canvas.closest<HTMLElement>('.create-stage');
  const ready = stage?.querySelectorAll('.create-glass[data-ready="true"]').length;
  scene.setGlass(ready === CANVASES);
  if (scene.hasGlass) stage?.setAttribute('data-glass', 'ready');
  else stage?.removeAttribute('data-glass');
}
