/** What has the keyboard. The texts of a design lie in trees of their own. */
export function focusedElement(): Element | null {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
}

/** Whether keys pressed there are its own. */
export const isField = (element: Element): boolean =>
  element.matches('input, textarea, select, [contenteditable="true"]');

/** True when the keyboard would go nowhere, or to a button that was only clicked. */
export function isFocusFree(): boolean {
  const focused = focusedElement();
  if (!focused || focused === document.body) return true;
  return !focused.matches(':focus-visible') && !isField(focused);
}
