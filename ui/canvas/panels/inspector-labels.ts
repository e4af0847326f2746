export type LayoutName = 'Stack' | 'Row' | 'Column' | 'Grid';

export function layoutLabel(display: string | undefined, direction: string | undefined): LayoutName {
  if (display === 'grid') return 'Grid';
  if (display === 'flex' || display === 'inline-flex') return direction === 'column' ? 'Column' : 'Row';
  return 'Stack';
}

export function strokeAlignLabel(align: string | undefined): 'Inside' | 'Center' | 'Outside' {
  if (align === 'center') return 'Center';
  return align === 'outside' ? 'Outside' : 'Inside';
}

/** "lucide:arrow-up_right" is "Arrow Up Right". */
export function humanizeLayerName(name: string): string {
  const words = (name.split(':').at(-1) ?? '').split(/[-_\s]+/).filter(Boolean);
  return words.map((word) => `${word.charAt(0).toUpperCase()}${word.slice(1).toLowerCase()}`).join(' ');
}
