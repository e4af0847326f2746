export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

interface Room {
  width: number;
  height: number;
  /** The title bar beside the window controls, while the page draws there. */
  titlebar: Box | null;
}

/** To the anchor and to the edges of the window, in pixels. */
const GAP = 8;

/** Where a tooltip of this size goes: above its anchor, unless there is no room or it asks for the place below. */
export function placeTooltip(anchor: Box, tip: { width: number; height: number }, room: Room, preferBelow: boolean) {
  const centred = anchor.left + (anchor.width - tip.width) / 2;
  const left = Math.max(GAP, Math.min(centred, room.width - tip.width - GAP));
  const highest = GAP + underControls(left, tip.width, room.titlebar);
  const above = anchor.top - tip.height - GAP;
  const below = anchor.top + anchor.height + GAP;
  const fitsBelow = below + tip.height <= room.height - GAP;
  const goesBelow = above < highest || (preferBelow && fitsBelow);
  const top = Math.max(highest, Math.min(goesBelow ? below : above, room.height - tip.height - GAP));
  return { left, top, below: goesBelow };
}

/** The window controls cover whatever the page draws under them. */
function underControls(left: number, width: number, titlebar: Box | null): number {
  if (!titlebar) return 0;
  const clear = left >= titlebar.left && left + width <= titlebar.left + titlebar.width;
  return clear ? 0 : titlebar.top + titlebar.height;
}
