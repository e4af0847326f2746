/** Our own drawings on the grid of 24 units; they win over the icon set's. */
export const ownGlyphs = {
  varnok: '<path d="m4.6 4.8 6.7 14.4M19.4 4.8 15 14.2" stroke-width="3"/>',
} as const;
