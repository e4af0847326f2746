import type { CodeNewsName } from '../shared/code-protocol';
import { isRecord } from '../shared/values';

export interface CodeNotice {
  kind: 'input' | 'finished';
  directory: string;
  session: string;
  title: string;
  body: string;
}
export interface CodeNotifier {
  /** Takes every event of the Code host, and "stopped" when it has ended. */
  event(name: CodeNewsName, data: unknown): void;
  /** Is a session at work? */
  working(): boolean;
}

interface SessionState {
  working: boolean;
  /** Permissions and questions that wait for the user. */
  waiting: number;
}

/** Tells when a Code session needs the user or has finished. */
export function createCodeNotifier(show: (notice: CodeNotice) => void): CodeNotifier {
  const sessions = new Map<string, SessionState>();
  return {
    event(name, data) {
      if (name === 'stopped') sessions.clear();
      if (name !== 'view' && name !== 'view.part') return;
      const { directory, view, working } = isRecord(data) ? data : {};
      if (typeof directory !== 'string' || !isRecord(view) || !isRecord(view.session)) return;
      const { id, title } = view.session;
      if (typeof id !== 'string') return;
      const now = { working: working === true, waiting: countOf(view.permissions) + countOf(view.forms) };
      const before = sessions.get(id);
      sessions.set(id, now);
      // Sessions that are opened in the state they were left in are no news.
      const news = before && newsBetween(before, now, view);
      if (news) show({ ...news, directory, session: id, title: titleOf(title, directory) });
    },
    working: () => [...sessions.values()].some((session) => session.working),
  };
}

function newsBetween(
  before: SessionState,
  now: SessionState,
  view: Record<string, unknown>,
): Pick<CodeNotice, 'kind' | 'body'> | undefined {
  if (now.waiting > before.waiting) return { kind: 'input', body: 'Code needs your input.' };
  if (!before.working || now.working || view.status !== 'ready') return undefined;
  // Newest first: the user has stopped it, and knows.
  const [last] = Array.isArray(view.messages) ? view.messages : [];
  if (isRecord(last) && last.type === 'idle' && last.outcome === 'interrupted') return undefined;
  const failed = Boolean(view.error || view.executionFailed);
  return { kind: 'finished', body: failed ? 'The task stopped with an error.' : 'The task is finished.' };
}

const countOf = (list: unknown) => (Array.isArray(list) ? list.length : 0);

function titleOf(title: unknown, directory: string): string {
  const text = typeof title === 'string' ? title.trim() : '';
  return text || directory.split(/[\\/]/).findLast(Boolean) || directory;
}
