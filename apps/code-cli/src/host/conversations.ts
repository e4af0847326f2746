import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import { filesMustRest } from '../sessions/history';
import { giveBack } from '../sessions/sending';
import type { Session } from '../sessions/session';
import type { SessionSummary } from '../sessions/session-store';
import type { CodeHost } from './code-host';

/** The list of sessions, and which of them have news that nobody has seen. */
export interface Conversations {
  /** Latest activity first, archived ones too. */
  list(): ConversationEntry[];
  unread(): string[];
  /** The session on screen; null for none. */
  visible(session: string | null): Promise<void>;
  /** A session begins a turn. */
  began(session: Session): Promise<void>;
  /** A session has ended its work. */
  rested(session: Session): Promise<void>;
  archive(id: string): Promise<void>;
  /** Back into the list, if it was archived. */
  bringBack(id: string): Promise<void>;
  remove(id: string): Promise<void>;
}

export function createConversations(host: CodeHost): Conversations {
  let onScreen: string | null = null;
  const { sessions } = host;
  const unread = () => sessions.summaries().flatMap((row) => (row.unread ? [row.id] : []));
  /** Whoever asks next hears of it; only the disk takes its time. */
  const update = async (id: string, change: Partial<SessionSummary>) => {
    const before = sessions.summary(id)?.unread;
    const saved = sessions.update(id, change);
    if (sessions.summary(id)?.unread !== before) host.emit('conversationUnread', unread());
    await saved;
  };
  const mustRest = (id: string) => {
    if (host.work.running().some((session) => session.id === id)) throw new Error('Stop the task first.');
  };
  for (const { id, working } of sessions.summaries()) {
    // Cut off with the last host, which nobody has seen yet.
    if (working) void update(id, { working: undefined, unread: true }).catch(() => {});
  }
  return {
    list: () =>
      sessions
        .summaries()
        .filter((row) => !row.parent)
        .sort((a, b) => b.activityAt - a.activityAt)
        .map(({ id, directory, project, standalone, title, lastModel, activityAt, lastMessage, archived }) => ({
          id,
          directory,
          project,
          standalone,
          title,
          lastModel,
          activityAt,
          lastMessage,
          archived,
        })),
    unread,
    async visible(session) {
      onScreen = session;
      host.views.visible(session);
      if (session && sessions.summary(session)?.unread) await update(session, { unread: undefined });
    },
    async began(session) {
      if (!session.records.parent) await update(session.id, { working: true });
    },
    async rested(session) {
      if (session.records.parent) return;
      const answered = session.messages.findLast((message) => message.type === 'assistant' && message.model);
      const lastModel = answered?.type === 'assistant' ? answered.model?.id : undefined;
      await update(session.id, {
        activityAt: Date.now(),
        working: undefined,
        ...(lastModel ? { lastModel } : {}),
        ...(session.id === onScreen ? {} : { unread: true }),
      });
    },
    async archive(id) {
      // It may have begun to work while it was read.
      const session = host.waitingSends.of(id).length > 0 ? await sessions.open(id) : undefined;
      mustRest(id);
      // Nobody would see their task. Whoever opens the session again finds them in its draft.
      if (session) for (const message of host.waitingSends.of(id)) giveBack(session, message);
      host.views.forget(id);
      await Promise.all([update(id, { archived: true, unread: undefined }), host.waitingSends.forget(id)]);
    },
    async bringBack(id) {
      if (sessions.summary(id)?.archived) await update(id, { archived: undefined });
    },
    async remove(id) {
      mustRest(id);
      // They are restored from what the session keeps.
      const session = sessions.loaded(id);
      if (session) filesMustRest(session);
      host.views.forget(id);
      const wasUnread = sessions.summary(id)?.unread;
      const children = sessions.summaries().filter((row) => row.parent === id);
      const removed = [id, ...children.map((row) => row.id)].map((each) => sessions.remove(each));
      if (wasUnread) host.emit('conversationUnread', unread());
      await Promise.all([...removed, host.waitingSends.forget(id)]);
    },
  };
}
