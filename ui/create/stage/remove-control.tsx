import { Icon } from '@varnok/shell/kit/icon';
import { useLayoutEffect, useRef } from 'react';
import { isEdgeLocked, removeEdge } from '../actions/node-actions';
import { edgeKey } from '../graph/graph-records';
import { Presence } from '../scene/presence';
import { toStage } from '../scene/scene';
import { type StudioState, useStudio, useStudioState } from '../studio';
import './remove-control.css';

const HALF_WIDTH = 52;
const HALF_HEIGHT = 23;

interface RemoveControlProps {
  selection: NonNullable<StudioState['selection']>;
  /** False on its way out; `exited` follows. */
  visible: boolean;
  exited: () => void;
}

/** The way out of a chosen connection. Its glass flows into the thread. */
export function RemoveControl({ selection, visible, exited }: RemoveControlProps) {
  const studio = useStudio();
  const { scene } = studio;
  const { edge, point } = selection;
  const key = edgeKey(edge);
  const element = useRef<HTMLDivElement>(null);
  const presence = useRef<Presence>(undefined);
  const isDisabled = useStudioState((state) => state.attaching !== undefined || isEdgeLocked(state, edge));

  useLayoutEffect(() => {
    const place = () => {
      const { x, y } = toStage(scene.view, point);
      const scale = made.value;
      if (element.current) {
        element.current.style.transform = `translate(${x}px, ${y}px) scale(${scene.view.scale * scale})`;
      }
      scene.controls.set(key, { ...point, halfWidth: HALF_WIDTH * scale, halfHeight: HALF_HEIGHT * scale });
      scene.redraw();
    };
    const made = new Presence(scene, place);
    presence.current = made;
    const stop = scene.followView(place);
    place();
    return () => {
      stop();
      made.end();
      scene.controls.delete(key);
      scene.redraw();
    };
  }, [scene, key, point]);
  useLayoutEffect(() => presence.current?.show(visible, visible ? undefined : exited), [visible, exited, point]);

  const remove = () => {
    void removeEdge(studio, edge);
    element.current?.closest<HTMLElement>('.create-stage')?.focus({ preventScroll: true });
  };
  return (
    <div ref={element} id="create-trajectory-control" className="create-trajectory-control" inert={!visible}>
      <button type="button" disabled={isDisabled} onClick={remove}>
        Remove
        <Icon name="trash" />
      </button>
    </div>
  );
}
