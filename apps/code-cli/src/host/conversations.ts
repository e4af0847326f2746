import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import type { Session } from '../sessions/session';
import type { CodeHost } from './code-host';

/** The list of sessions, and which of them have news that nobody has seen. */
export interface Conversations {
  /** Latest activity first. */
  list(): ConversationEntry[];
  unread(): string[];
  /** The session on screen; null for none. */
  visible(session: string | null): Promise<void>;
  /** A session has ended its work. */
  rested(session: Session): Promise<void>;
  archive(id: string): Promise<void>;
  remove(id: string): Promise<void>;
}

export function createConversations(host: CodeHost): Conversations {
  let onScreen: string | null = null;
  const { sessions } = host;
  const unread = () => sessions.summaries().flatMap((row) => (row.unread ? [row.id] : []));
  const mark = async (id: string, news: boolean) => {
    if (!sessions.summary(id) || Boolean(sessions.summary(id)?.unread) === news) return;
    const saved = sessions.update(id, { unread: news || undefined });
    host.emit('conversationUnread', unread());
    await saved;
  };
  const mustRest = (id: string) => {
    if (host.work.running().some((session) => session.id === id)) throw new Error('Stop the task first.');
  };
  const drop = (id: string) => {
    host.views.forget(id);
    if (sessions.summary(id)?.unread)
      host.emit(
        'conversationUnread',
        unread().filter((each) => each !== id),
      );
  };
  return {
    list: () =>
      sessions
        .summaries()
        .filter((row) => !row.parent && !row.archived)
        .sort((a, b) => b.activityAt - a.activityAt)
        .map(({ id, directory, project, standalone, title, lastModel, activityAt }) => ({
          id,
          directory,
          project,
          standalone,
          title,
          lastModel,
          activityAt,
        })),
    unread,
    async visible(session) {
      onScreen = session;
      host.views.visible(session);
      if (session) await mark(session, false);
    },
    async rested(session) {
      if (session.records.parent) return;
      const answered = session.messages.findLast((message) => message.type === 'assistant' && message.model);
      const lastModel = answered?.type === 'assistant' ? answered.model?.id : undefined;
      await sessions.update(session.id, { activityAt: Date.now(), ...(lastModel ? { lastModel } : {}) });
      if (session.id !== onScreen) await mark(session.id, true);
    },
    async archive(id) {
      mustRest(id);
      drop(id);
      await sessions.update(id, { archived: true, unread: undefined });
    },
    async remove(id) {
      mustRest(id);
      drop(id);
      const children = sessions.summaries().filter((row) => row.parent === id);
      await Promise.all([id, ...children.map((row) => row.id)].map((each) => sessions.remove(each)));
    },
  };
}
