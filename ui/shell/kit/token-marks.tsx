/** A tile with a gradient and a white sign on its own shadow, as a picture so that it looks the same in any text. */
function tile(id: string, colours: readonly string[], shadow: number, sign: string, details = ''): string {
  const stops = colours
    .map((colour, at) => `<stop offset="${at / (colours.length - 1)}" stop-color="${colour}"/>`)
    .join('');
  const svg =
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16">` +
    `<defs><linearGradient id="${id}" x1="0" y1="0" x2="1" y2="1">${stops}</linearGradient>` +
    `<filter id="s" x="-50%" y="-50%" width="200%" height="200%"><feGaussianBlur stdDeviation=".7"/></filter></defs>` +
    `<rect width="16" height="16" rx="4" fill="url(#${id})"/>` +
    `<path d="${sign}" transform="translate(.3 .8)" fill-opacity="${shadow}" filter="url(#s)"/>` +
    `<path d="${sign}" fill="#fff" stroke="#000" stroke-width=".7" stroke-linejoin="round"/>${details}</svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

const COMPUTER_MARK_IMAGE = tile(
  'computer',
  ['#ffb347', '#ff5e8a', '#7a4dff'],
  0.3,
  'M4.6 3.4 12.4 7.9 8.9 8.8 7.1 12.2Z',
);

const CANVAS_MARK_IMAGE = tile(
  'canvas',
  ['#1e40af', '#3b82f6', '#38bdf8'],
  0.32,
  'M3.4 3.4 10 5.1 11.2 9 12.9 10.7 10.7 12.9 9 11.2 5.1 10Z',
  '<path d="M3.6 3.6 7.5 7.5M11.2 9 9 11.2" stroke="#000" stroke-width=".7"/><circle cx="7.8" cy="7.8" r=".9"/>',
);

function Mark({ className, image }: { className: string; image: string }) {
  return <img className={`token-mark ${className}`} src={image} alt="" aria-hidden="true" draggable={false} />;
}

/** Stands for the Computer in tokens, steps and menus. */
export function ComputerMark() {
  return <Mark className="computer-mark" image={COMPUTER_MARK_IMAGE} />;
}

/** Stands for a canvas in tokens, steps, menus and tabs. */
export function CanvasMark() {
  return <Mark className="canvas-mark" image={CANVAS_MARK_IMAGE} />;
}
