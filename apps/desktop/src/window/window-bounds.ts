import type { Rect } from '../host/application-host';

/** Does a remembered window still lie on a display? Touching its edge is not enough. */
export function isOnDisplay(bounds: Rect, workAreas: readonly Rect[]): boolean {
  return workAreas.some(
    (area) =>
      bounds.x < area.x + area.width &&
      area.x < bounds.x + bounds.width &&
      bounds.y < area.y + area.height &&
      area.y < bounds.y + bounds.height,
  );
}
