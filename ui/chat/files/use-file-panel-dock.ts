import { type RefObject, useLayoutEffect, useState } from 'react';

const MIN_WIDTH = 320;
/** Stays for the conversation. */
const CHAT_WIDTH = 360;
const SEPARATOR = 8;
/** Below that much room beside the sidebar a file covers the conversation. */
const DOCKING_ROOM = 680;
const WIDE = '(width >= 1024px)';

/** Whether an open file can stand beside the conversation, and how wide; all in pixels. */
export function useFilePanelDock(root: RefObject<HTMLElement | null>, wanted: boolean) {
  const [available, setAvailable] = useState(0);
  const [isWide, setWide] = useState(false);
  const [chosen, setChosen] = useState<number>();

  useLayoutEffect(() => {
    const pane = root.current;
    const sidebar = pane?.querySelector<HTMLElement>('.chat-sidebar');
    if (!pane) return;
    const wide = matchMedia(WIDE);
    const measure = () => {
      setWide(wide.matches);
      setAvailable(pane.clientWidth - (sidebar?.offsetWidth ?? 0) - SEPARATOR);
    };
    measure();
    const resized = new ResizeObserver(measure);
    resized.observe(pane);
    if (sidebar) resized.observe(sidebar);
    wide.addEventListener('change', measure);
    return () => {
      resized.disconnect();
      wide.removeEventListener('change', measure);
    };
  }, [root]);

  const canDock = isWide && available >= DOCKING_ROOM;
  const max = Math.max(MIN_WIDTH, available - CHAT_WIDTH);
  const fallback = available * 0.55;
  const width = Math.max(MIN_WIDTH, Math.min(max, chosen ?? fallback));
  return { docked: wanted && canDock, canDock, width, min: MIN_WIDTH, max, fallback, choose: setChosen };
}
