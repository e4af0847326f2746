import type { Box } from '@varnok/canvas-core/interface';

/** Styles that go, or are nothing from now on. */
export type Freed = Readonly<Record<string, '0' | null>>;

/** Finds what would keep a layer from a size that it is given: its share of a row, a full row, or a limit on this side. */
export function limitsOf(element: Element | undefined): (size: Partial<Pick<Box, 'width' | 'height'>>) => Freed {
  if (!element) return () => ({});
  // Read now: computed styles follow what is shown meanwhile.
  const { width, height, minWidth, maxWidth, minHeight, maxHeight } = getComputedStyle(element);
  const sides = [
    { side: 'width', was: Number.parseFloat(width), limits: { minWidth, maxWidth } },
    { side: 'height', was: Number.parseFloat(height), limits: { minHeight, maxHeight } },
  ] as const;
  const row = rowAround(element);

  return (size) => {
    const freed: Record<string, '0' | null> = {};
    for (const { side, was, limits } of sides) {
      const to = size[side];
      if (to === undefined) continue;
      if (row?.side === side && row.isShared) Object.assign(freed, { flex: null, flexGrow: null, flexBasis: null });
      if (row?.side === side && row.isFull && to > was) freed.flexShrink = '0';
      for (const [name, limit] of Object.entries(limits)) {
        // One that depends on the surroundings goes as soon as the size comes nearer to it.
        const end = limit.endsWith('px') ? Number.parseFloat(limit) : was;
        const isBeyond = name.startsWith('max') ? to > end + 0.5 : to < end - 0.5;
        if (isBeyond && !/^(?:none|auto)$/.test(limit)) freed[name] = null;
      }
    }
    return freed;
  };
}

/** How a row or column sizes the element on the side along which it runs; nothing for one that lies elsewhere. */
function rowAround(element: Element) {
  const { position, flexGrow, flexBasis, flexShrink } = getComputedStyle(element);
  const row = element.parentElement;
  const style = row && position !== 'absolute' ? getComputedStyle(row) : undefined;
  if (!row || !style?.display.includes('flex')) return undefined;
  const givesWay = (other: Element) => other !== element && getComputedStyle(other).flexGrow !== '0';
  return {
    side: style.flexDirection.startsWith('row') ? 'width' : 'height',
    isShared: flexGrow !== '0' || flexBasis !== 'auto',
    isFull: flexShrink !== '0' && !Array.from(row.children).some(givesWay),
  };
}
