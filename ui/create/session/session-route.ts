import { clientRouter } from '@varnok/shell/layout/client-router';
import type { OpenSession, Studio } from '../studio';

/** Has the address name what is open; it brings the user back there. */
export function showRoute({ gone }: Studio, query: string): void {
  if (gone.aborted || location.pathname !== '/create') return;
  const glass = new URLSearchParams(location.search).get('glass') === 'wendle' ? '&glass=wendle' : '';
  clientRouter.replace(`/create?${query}${glass}`);
}

export const showSessionRoute = (studio: Studio, { id, temporary, draft }: OpenSession) =>
  showRoute(studio, temporary || draft ? 'draft=1' : `s=${id}`);
