/** What lies at a point of the window, also in the designs' own roots, under all that is `passed`. */
export function elementAt(
  x: number,
  y: number,
  passed = ':not(*)',
  root: Document | ShadowRoot = document,
): Element | undefined {
  for (const element of root.elementsFromPoint(x, y)) {
    if (element.getRootNode() !== root || element.closest(passed)) continue;
    const inside = element.shadowRoot && elementAt(x, y, passed, element.shadowRoot);
    // A root may hold nothing else there, as that of the marks over the designs.
    if (inside || !element.shadowRoot) return inside ?? element;
  }
  return undefined;
}
