/** The control that stands for a bubble, of all in it. */
const OWN_CONTROL = '.create-photo-preview, .create-preview, .create-node-label, .create-instruction-text';

export const controlOf = (bubble: string) =>
  document.querySelector(`[data-bubble="${CSS.escape(bubble)}"]`)?.querySelector<HTMLElement>(OWN_CONTROL);
