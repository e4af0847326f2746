const isCanvasExpanded = () => document.querySelector('[data-canvas-expanded]') !== null;

/**
 * In a narrow window side panels lie over the conversation instead of beside it,
 * and go away for it. An expanded canvas stays: the conversation comes over it.
 */
export function doPanelsCover(): boolean {
  const panel = document.querySelector('.side-panel');
  return panel !== null && getComputedStyle(panel).position === 'absolute' && !isCanvasExpanded();
}

/** The same of a panel that isn't open yet, by what it would lie on. */
export function wouldPanelCover(conversation: Element): boolean {
  return getComputedStyle(conversation).getPropertyValue('--side-panel') === 'over';
}

/** The side panel lies over the conversation: nothing there takes the keyboard by itself. */
export function isCovered(): boolean {
  if (isCanvasExpanded()) return document.querySelector('[data-canvas-chat-open]') === null;
  return document.querySelector('.side-panel[data-open]:not([hidden])') !== null && doPanelsCover();
}
