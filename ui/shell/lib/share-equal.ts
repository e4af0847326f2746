import { isPlainObject } from '@varnok/desktop/shared/values';

/**
 * The newer value with every part that equals its older counterpart replaced
 * by it, so that what shows an unchanged part need not look again. Both values
 * come from JSON.
 */
export function shareEqual(older: unknown, newer: unknown): unknown {
  if (Object.is(older, newer)) return older;
  if (Array.isArray(older) && Array.isArray(newer)) {
    const grown = newer.length - older.length;
    // Lists of messages grow at their front, the parts of a message at the end.
    const shift = hasSameId(older[0], newer[0]) ? 0 : grown;
    const shared = newer.map((item, at) => shareEqual(older[at - shift], item));
    return grown === 0 && shared.every((item, at) => Object.is(item, older[at])) ? older : shared;
  }
  if (isPlainObject(older) && isPlainObject(newer)) {
    const keys = Object.keys(newer);
    let equal = keys.length === Object.keys(older).length;
    const shared: Record<string, unknown> = {};
    for (const key of keys) {
      shared[key] = shareEqual(Object.hasOwn(older, key) ? older[key] : undefined, newer[key]);
      equal &&= Object.hasOwn(older, key) && Object.is(shared[key], older[key]);
    }
    return equal ? older : shared;
  }
  return newer;
}

function hasSameId(older: unknown, newer: unknown): boolean {
  return isPlainObject(older) && isPlainObject(newer) && older.id !== undefined && older.id === newer.id;
}
