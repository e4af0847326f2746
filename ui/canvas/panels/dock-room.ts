import { type RefObject, useLayoutEffect } from 'react';
import { useCanvas } from '../state/canvas-state';

/** From this width on the dock stands beside the stage, else over it; the style sheet has the same. */
const ROOM = 440;

/** A canvas that becomes narrow shows its designs first; with room again the dock is as it was. */
export function useDockRoom(columns: RefObject<HTMLElement | null>) {
  const { store } = useCanvas();
  useLayoutEffect(() => {
    if (!columns.current) return undefined;
    let hasRoom = true;
    let wasOpen = true;
    const observer = new ResizeObserver(([entry]) => {
      const width = entry?.contentRect.width ?? 0;
      // A tab out of sight has none.
      if (width === 0 || width >= ROOM === hasRoom) return;
      hasRoom = !hasRoom;
      if (!hasRoom) wasOpen = store.getState().dockOpen;
      store.setState({ dockOpen: hasRoom && wasOpen });
    });
    observer.observe(columns.current);
    return () => observer.disconnect();
  }, [columns, store]);
}
