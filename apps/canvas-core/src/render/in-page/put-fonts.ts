/** Adds a piece of the font rules. They become a style sheet with the last one: it is read anew at every change. */
export default function putFonts(piece: string, isLast: boolean): void {
  let held = document.querySelector('script[data-canvas-fonts]');
  if (!held) {
    held = document.createElement('script');
    held.setAttribute('type', 'text/plain');
    held.setAttribute('data-canvas-fonts', '');
    document.head.append(held);
  }
  held.append(piece);
  if (!isLast) return;
  const style = document.createElement('style');
  style.dataset.canvasFonts = '';
  style.textContent = held.textContent;
  held.replaceWith(style);
}
