import type { Turn } from '@varnok/code/turns/turn';

/** Turns drawn since they were last counted, by id. */
export const drawn = new Map<string, number>();

/** Only the drawing of a request reads this member, once each time. */
export function countDrawing(turns: readonly Turn[]) {
  for (const turn of turns) {
    if (!Object.getOwnPropertyDescriptor(turn, 'parts')?.writable) continue;
    const { parts, id } = turn;
    Object.defineProperty(turn, 'parts', {
      get: () => {
        drawn.set(id, (drawn.get(id) ?? 0) + 1);
        return parts;
      },
    });
  }
  return turns;
}
