interface Size {
  readonly width: number;
  readonly height: number;
}

/** Around an overview, and around a layer for which nothing else was asked. */
const OVERVIEW_MARGIN = 24;
const LAYER_MARGIN = 16;
const SMALLEST: Size = { width: 320, height: 200 };

/** Moves the drawn items to where the picture begins, and tells its size in CSS pixels. */
export default function measureCapture(targetId: string | null, padding: number | null): Size {
  const roots = [...document.body.children].filter(
    (element): element is HTMLElement => element instanceof HTMLElement && element.hasAttribute('data-capture-root'),
  );
  return targetId === null ? placeOverview(roots) : placeTarget(roots, targetId, padding);
}

function placeOverview(roots: readonly HTMLElement[]): Size {
  const boxes = roots.flatMap((root) => root.firstElementChild?.getBoundingClientRect() ?? []);
  const left = Math.min(0, ...boxes.map((box) => box.left));
  const top = Math.min(0, ...boxes.map((box) => box.top));
  moveBy(roots, OVERVIEW_MARGIN - left, OVERVIEW_MARGIN - top);
  const right = Math.max(0, ...boxes.map((box) => box.right));
  const bottom = Math.max(0, ...boxes.map((box) => box.bottom));
  return {
    width: Math.max(SMALLEST.width, Math.ceil(right - left) + 2 * OVERVIEW_MARGIN),
    height: Math.max(SMALLEST.height, Math.ceil(bottom - top) + 2 * OVERVIEW_MARGIN),
  };
}

function placeTarget(roots: readonly HTMLElement[], targetId: string, padding: number | null): Size {
  const target = document.querySelector(`[data-layer-id="${CSS.escape(targetId)}"]`);
  const root = roots.find((element) => element.contains(target));
  if (!target || !root) throw new Error('Missing Canvas capture target');
  const margin = padding ?? LAYER_MARGIN;
  for (let element = target; padding === null && element !== root; element = element.parentElement ?? root) {
    for (const beside of element.parentElement?.children ?? []) {
      if (beside !== element && (beside instanceof HTMLElement || beside instanceof SVGElement))
        beside.style.visibility = 'hidden';
    }
  }
  const { left, top, width, height } = target.getBoundingClientRect();
  moveBy([root], margin - left, margin - top);
  return { width: Math.ceil(width) + 2 * margin, height: Math.ceil(height) + 2 * margin };
}

/** From where they are drawn: their styles have shorter fractions. */
function moveBy(roots: readonly HTMLElement[], x: number, y: number): void {
  const places = roots.map((root) => root.getBoundingClientRect());
  for (const [index, root] of roots.entries()) {
    const { left = 0, top = 0 } = places[index] ?? {};
    root.style.left = `${left + x}px`;
    root.style.top = `${top + y}px`;
  }
}
