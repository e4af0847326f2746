import { useLayoutEffect, useRef } from 'react';
import { useStudio } from '../studio';
import './start-hint.css';

/** What to do on an empty canvas; its first piece of glass. */
export function StartHint() {
  const { scene } = useStudio();
  const hint = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = hint.current;
    if (!element) return undefined;
    const place = () => {
      const { width, height } = scene.size;
      const halfHeight = element.offsetHeight / 2;
      const shape = { halfWidth: element.offsetWidth / 2, halfHeight, cornerRadius: halfHeight };
      scene.floating.set('hint', { x: width / 2, y: height / 2, ...shape });
      scene.redraw();
    };
    place();
    const observer = new ResizeObserver(place);
    observer.observe(element);
    const stop = scene.followView(place);
    return () => {
      observer.disconnect();
      stop();
      scene.floating.delete('hint');
      scene.redraw();
    };
  }, [scene]);
  return (
    <div ref={hint} className="create-empty create-start">
      <p className="create-start-click">Right-click anywhere on the canvas to add a node</p>
      <p className="create-start-touch">Tap anywhere on the canvas to add a node</p>
    </div>
  );
}
