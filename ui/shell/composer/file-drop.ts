import { type DragEvent, useState } from 'react';

/** Tells while files are held over it that they may be dropped. */
export function useFileDrop(drop: (event: DragEvent) => void) {
  const [isOver, setIsOver] = useState(false);
  const takeFiles = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    setIsOver(true);
  };
  return {
    'data-drop': isOver ? '' : undefined,
    // Who lets go right after coming here is asked this only.
    onDragEnter: takeFiles,
    onDragOver: takeFiles,
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setIsOver(false);
    },
    onDrop(event: DragEvent) {
      setIsOver(false);
      drop(event);
    },
  };
}
