/** Our own drawings on the grid of 24 units; they win over the icon set's. */
export const ownGlyphs = {
  'app-window': '<rect x="2" y="3.11" width="20" height="17.78" rx="4.44"/><path d="M2 8.67h20"/>',
  'arrow-up': '<path d="M12 20V4M5 11l7-7 7 7"/>',
  check: '<path d="M3.67 12l5.55 5.56L20.33 6.44"/>',
  copy: '<rect x="8" y="8" width="13.2" height="13.2" rx="3.6"/><path d="M16 5.4a2.6 2.6 0 0 0-2.6-2.6h-7a3.6 3.6 0 0 0-3.6 3.6v7A2.6 2.6 0 0 0 5.4 16"/>',
  'draw-shapes': '<rect x="3.1" y="3.1" width="10" height="10" rx="1.56"/><circle cx="15.3" cy="15.3" r="5.56"/>',
  file: '<rect x="4.22" y="2" width="15.56" height="20" rx="5"/><path d="M8.2 8h7.6M8.2 12h7.6M8.2 16h4"/>',
  folder:
    '<path d="M2.5 7.2C2.5 5.3 3.8 4 5.7 4h2.5c.9 0 1.7.4 2.2 1.1l.8 1.1c.3.4.7.6 1.2.6h5.9c1.9 0 3.2 1.3 3.2 3.2v6.8c0 1.9-1.3 3.2-3.2 3.2H5.7c-1.9 0-3.2-1.3-3.2-3.2Z"/>',
  ghost:
    '<path d="M5 18.7V10a7 7 0 0 1 14 0v8.7l-2.33 2-2.34-2-2.33 2-2.33-2-2.34 2Z"/><path d="M9.6 10.2h.01M14.4 10.2h.01" stroke-width="2.3"/>',
  gift: '<g transform="translate(-1.333 -1.333) scale(1.1111)"><rect x="3.6" y="7.6" width="16.8" height="3.8" rx="1.5"/><path d="M5 11.4v6.2A2.4 2.4 0 0 0 7.4 20h9.2a2.4 2.4 0 0 0 2.4-2.4v-6.2M12 7.6V20M12 7.6C11 5 9.6 3.7 8.1 3.7a1.95 1.95 0 0 0 0 3.9M12 7.6c1-2.6 2.4-3.9 3.9-3.9a1.95 1.95 0 0 1 0 3.9"/></g>',
  hammer: '<path d="M3 21l10-10"/><rect x="8.7" y="5.8" width="13" height="6" rx="2" transform="rotate(45 15.2 8.8)"/>',
  'list-checks': '<path d="M3 6.7l1.9 1.9 3.5-3.8M3 16.7l1.9 1.9 3.5-3.8M12.5 7H21M12.5 17H21"/>',
  'message-circle':
    '<path d="M12 3a9 9 0 1 1-4.2 17c-.3-.2-.7-.2-1-.1l-3 .9a.5.5 0 0 1-.6-.6l.9-3c.1-.3.1-.7-.1-1A9 9 0 0 1 12 3Z"/>',
  mic: '<rect x="8.11" y="2" width="7.78" height="12.22" rx="3.89"/><path d="M4.9 10.9a7.1 7.1 0 0 0 14.2 0M12 18v4"/>',
  'mountain-flag':
    '<path d="M12 9.2l8.5 10.7a.9.9 0 0 1-.7 1.5H4.2a.9.9 0 0 1-.7-1.5Z"/><path d="M12 9.2V2.6h6.2l-1.7 2 1.7 2H12"/>',
  paperclip:
    '<path d="M16 8v8.5a4 4 0 0 1-8 0V6.2a2.7 2.7 0 0 1 5.4 0v10a1.35 1.35 0 0 1-2.7 0V8.5" transform="rotate(45 12 12)"/>',
  plug: '<path d="M8.6 2.5v5M15.4 2.5v5M6.5 7.5h11a1 1 0 0 1 1 1v2.3a6.5 6.5 0 0 1-13 0V8.5a1 1 0 0 1 1-1ZM12 17.3v4.2"/>',
  plus: '<path d="M12 4.78v14.44M4.78 12h14.44"/>',
  search: '<circle cx="10.7" cy="10.7" r="7.22"/><path d="M16 16l4.7 4.7"/>',
  shield:
    '<path d="M12 2.6c2.2 1.7 4.5 2.6 6.9 2.8.6.1 1.1.5 1.1 1.1v5.3c0 4.6-3 7.9-7.4 9.6-.4.1-.8.1-1.2 0C7 19.7 4 16.4 4 11.8V6.5c0-.6.5-1 1.1-1.1 2.4-.2 4.7-1.1 6.9-2.8Z"/>',
  'shield-off':
    '<path d="M3 3l18 18M4.2 7.5C4.1 7.7 4 8 4 8.3v3.5c0 4.6 3 7.9 7.4 9.6.4.1.8.1 1.2 0 1.7-.7 3.2-1.6 4.4-2.7M8.6 4.6c1.2-.5 2.3-1.2 3.4-2 2.2 1.7 4.5 2.6 6.9 2.8.6.1 1.1.5 1.1 1.1v5.3c0 1.3-.2 2.5-.7 3.6"/>',
  square: '<rect x="3.665" y="3.665" width="16.67" height="16.67" rx="4.44"/>',
  'square-dashed':
    '<rect x="3.11" y="3.11" width="17.78" height="17.78" rx="4.44" stroke-dasharray="3.56 4.38" stroke-dashoffset="5.27"/>',
  'square-filled': '<rect x="3.665" y="3.665" width="16.67" height="16.67" rx="4.44" fill="currentColor"/>',
  'stroke-width':
    '<path d="M5 6h14" stroke-width="1.35"/><path d="M5 12h14" stroke-width="2.3"/><path d="M5 18h14" stroke-width="3.5"/>',
  toolbox:
    '<rect x="2.5" y="7" width="19" height="13.5" rx="3.6"/><path d="M8.2 7V5.6a2.2 2.2 0 0 1 2.2-2.2h3.2a2.2 2.2 0 0 1 2.2 2.2V7M2.5 13.2h19M8.2 11.7v3M15.8 11.7v3"/>',
  'triangle-alert':
    '<path d="M10.1 4.3a2.2 2.2 0 0 1 3.8 0l7.3 12.6a2.2 2.2 0 0 1-1.9 3.3H4.7a2.2 2.2 0 0 1-1.9-3.3Z"/><path d="M12 9.3v4M12 16.6h.01"/>',
  x: '<path d="M5.89 5.89l12.22 12.22M18.11 5.89L5.89 18.11"/>',

  /** The product's mark. */
  varnok: '<path d="M4.6 4.8l6.7 14.4M19.4 4.8L15 14.2" stroke-width="3"/>',
} as const;
