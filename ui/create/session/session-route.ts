import { clientRouter } from '@varnok/shell/layout/client-router';
import type { OpenSession, Studio } from '../studio';
import { temporaryId } from './temporary-entry';

/** Has the address name the open session; it brings the user back there. */
export function showRoute({ gone }: Studio, { id, temporary, draft }: OpenSession): void {
  if (gone.aborted || location.pathname !== '/create') return;
  const query = temporary || draft ? 'draft=1' : `s=${id}`;
  const glass = new URLSearchParams(location.search).get('glass') === 'wendle' ? '&glass=wendle' : '';
  clientRouter.replace(`/create?${query}${glass}`);
}

/** The session that the address names, if any: a listed one, or the temporary canvas of this window. */
export function sessionInAddress(studio: Pick<Studio, 'userId'>): string | undefined {
  const query = new URLSearchParams(location.search);
  const temporary = query.get('draft') === '1' ? temporaryId(studio) : undefined;
  return temporary ?? query.get('s') ?? undefined;
}
