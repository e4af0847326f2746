import { useEffect } from 'react';
import { useStore } from 'zustand';
import { canGo, recordPlace, stepTo } from './visited-places';
import { useWorkspace, useWorkspaceState } from './workspace';

/** Back and forward through the conversations that were open. */
export function useVisitedPlaces() {
  const { conversations, store, views } = useWorkspace();
  const places = useWorkspaceState((state) => state.visited);
  const { folder, standalone = false, session } = useWorkspaceState((state) => state.active);
  const starting = useWorkspaceState((state) => state.starting);
  const page = useWorkspaceState((state) => state.page);
  const isThere = useStore(views.store, (all) => session === null || all.has(session));

  useEffect(() => {
    if (starting || !isThere) return;
    const place = { folder, session: page ? null : session, page };
    store.setState(({ visited }) => ({ visited: recordPlace(visited, place, standalone) }));
  }, [store, starting, isThere, folder, standalone, session, page]);

  const navigate = async (step: -1 | 1) => {
    const next = stepTo(places, step);
    if (!next) return;
    store.setState({ visited: next.places });
    const { place } = next;
    if (place.page) store.openPlugins();
    else if (place.folder !== null && place.session !== null) await conversations.open(place.folder, place.session);
    else await conversations.create(place.folder ?? undefined);
  };
  return { navigate, canGo: canGo(places) };
}
