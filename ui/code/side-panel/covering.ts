/** In a narrow window side panels lie over the conversation instead of beside it. */
export function doPanelsCover(): boolean {
  const panel = document.querySelector('.side-panel');
  return panel !== null && getComputedStyle(panel).position === 'absolute';
}

/** An open side panel lies over the conversation: nothing there takes the keyboard by itself. */
export function isCovered(): boolean {
  return document.querySelector('.side-panel[data-open]:not([hidden])') !== null && doPanelsCover();
}
