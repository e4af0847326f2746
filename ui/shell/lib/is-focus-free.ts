/** True when the keyboard would go nowhere, or to a button that was only clicked. */
export function isFocusFree(): boolean {
  const focused = document.activeElement;
  if (!focused || focused === document.body) return true;
  return !focused.matches(':focus-visible, input, textarea, select, [contenteditable="true"]');
}
