/** Whether the thread goes along with its newest content. */
export interface Following {
  current: boolean;
  /** Scroll offset when last looked at. */
  top: number;
}

export function distanceFromBottom({ scrollHeight, scrollTop, clientHeight }: Element): number {
  return scrollHeight - scrollTop - clientHeight;
}

export function setFollowing(following: Following, area: HTMLElement, value: boolean) {
  following.current = value;
  // At the end the browser's own anchoring would move away from it.
  area.style.overflowAnchor = value ? 'none' : 'auto';
}

/**
 * Tells the user's scrolling from content that grows: only the user moves up.
 * Pictures, colours and fonts come late and must not end the following.
 */
export function noteScroll(following: Following, area: HTMLElement) {
  // While it is hidden it has no place.
  if (area.clientHeight === 0) return;
  if (distanceFromBottom(area) <= 1) setFollowing(following, area, true);
  else if (area.scrollTop < following.top - 1) setFollowing(following, area, false);
  following.top = area.scrollTop;
}

export function scrollToEnd(following: Following, area: HTMLElement) {
  setFollowing(following, area, true);
  area.scrollTop = area.scrollHeight;
  following.top = area.scrollTop;
}
