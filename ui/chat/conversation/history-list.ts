import type { ChatConversation } from '@varnok/desktop/shared/service-records';
import { CONVERSATIONS_PAGE } from './chat-requests';

/** The rows of the sidebar, newest first, as far as they were read. */
export interface HistoryList {
  list: readonly ChatConversation[];
  /** The service has older ones. */
  more: boolean;
}

/** The first page takes the place of all rows as new as its own; what was read beyond stays. */
export function withFirstPage({ list, more }: HistoryList, page: readonly ChatConversation[]): HistoryList {
  const last = page.at(-1);
  if (!last || page.length < CONVERSATIONS_PAGE) return { list: page, more: false };
  const ids = new Set(page.map(({ id }) => id));
  const end = Date.parse(last.updated_at);
  const older = list.filter((row) => !ids.has(row.id) && Date.parse(row.updated_at) < end);
  return { list: [...page, ...older], more: more || older.length === 0 };
}

/** The order may have moved between two pages. */
export function withNextPage({ list }: HistoryList, page: readonly ChatConversation[]): HistoryList {
  const ids = new Set(list.map(({ id }) => id));
  return { list: [...list, ...page.filter(({ id }) => !ids.has(id))], more: page.length === CONVERSATIONS_PAGE };
}
