/** Runs as the event's last listener, unless the page has cancelled it; call it while capturing. */
export function afterPage(event: Event, act: () => void): void {
  const last = () => event.defaultPrevented || act();
  window.addEventListener(event.type, last, { once: true });
  // The page may have kept the event from getting here.
  setTimeout(() => window.removeEventListener(event.type, last));
}
