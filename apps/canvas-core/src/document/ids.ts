/** What an id names: canvas, page, top-level frame, layer, undo entry, section, agent turn. */
export type IdPrefix = 'cnv' | 'pg' | 'frm' | 'lyr' | 'op' | 'sec' | 'trn';

export function makeId(prefix: IdPrefix): string {
  let digits = '';
  for (const byte of crypto.getRandomValues(new Uint8Array(6))) digits += byte.toString(16).padStart(2, '0');
  return `${prefix}_${digits}`;
}

const SAFE_ID_RE = /^[a-z]{2,4}_[A-Za-z0-9_-]{4,48}$/;

/** For ids from outside, before one becomes part of a file name or a look-up. */
export function isValidCanvasId(id: string): boolean {
  return SAFE_ID_RE.test(id);
}
