/** A conversation, a new conversation of a folder, or the Plugins page. */
export interface VisitedPlace {
  /** Null for a new conversation without a project. */
  folder: string | null;
  session: string | null;
  page: 'skills' | undefined;
}

export interface VisitedPlaces {
  readonly list: readonly VisitedPlace[];
  /** Of the current place; -1 before the first. */
  readonly index: number;
  /** Where a step back or forward leads that has not arrived yet. */
  readonly moving?: { place: VisitedPlace; since: number };
}

export const NO_PLACES: VisitedPlaces = { list: [], index: -1 };

const MAX_PLACES = 50;
/** Milliseconds after which a step that never arrived no longer counts. */
const LONGEST_MOVE = 4000;

function isSame(a: VisitedPlace | undefined, b: VisitedPlace): boolean {
  return a !== undefined && a.folder === b.folder && a.session === b.session && a.page === b.page;
}

/** Notes the place that is shown now. `standalone`: its conversation has no project. */
export function recordPlace(
  places: VisitedPlaces,
  place: VisitedPlace,
  standalone: boolean,
  now = Date.now(),
): VisitedPlaces {
  const { list, index, moving } = places;
  if (moving) return isSame(moving.place, place) || now - moving.since > LONGEST_MOVE ? { list, index } : places;
  const current = list[index];
  if (isSame(current, place)) return places;
  // A new conversation that got its session is still the same place.
  const isArrival =
    current !== undefined &&
    !current.page &&
    !place.page &&
    current.session === null &&
    place.session !== null &&
    (current.folder === place.folder || (current.folder === null && standalone));
  if (isArrival) return { list: list.with(index, place), index };
  const visited = [...list.slice(0, index + 1), place].slice(-MAX_PLACES);
  return { list: visited, index: visited.length - 1 };
}

/** The place one step away, and the history once it is on its way there. */
export function stepTo(places: VisitedPlaces, step: -1 | 1, now = Date.now()) {
  const index = places.index + step;
  const place = places.list[index];
  return place && { place, places: { list: places.list, index, moving: { place, since: now } } };
}

export function canGo({ list, index }: VisitedPlaces) {
  return { back: index > 0, forward: index < list.length - 1 };
}
