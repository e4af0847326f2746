import type { ConversationEntry, QueuedSend } from '@varnok/desktop/shared/code-records';
import { segmentsToText } from '../message/composer-value';
import { segmentMentions } from '../message/sent-blocks';
import type { SessionMark } from '../workspace/live-views';

/** What a session wants of the user, or does. */
export type SessionStatus = 'Needs your input' | 'Working' | 'Message needs attention' | 'Queued' | 'Unread';

interface StatusFacts {
  marks: ReadonlyMap<string, SessionMark>;
  queued: readonly QueuedSend[];
  unread: readonly string[];
}

/** The first that holds: what waits for the user comes before what works. */
export function sessionStatus(id: string, { marks, queued, unread }: StatusFacts): SessionStatus | undefined {
  const mark = marks.get(id);
  if (mark?.waits) return 'Needs your input';
  if (mark?.working) return 'Working';
  const waiting = queued.find(({ session }) => session === id);
  if (waiting) return waiting.state === 'failed' ? 'Message needs attention' : 'Queued';
  return unread.includes(id) ? 'Unread' : undefined;
}

/** A token that was cut off with the rest of a long title. */
const CUT_TOKEN = /\[@([^\]\r\n]*)(?:\](?:\([^)\s]*)?)?…$/;

/** A title as it reads; nothing for a blank one. */
export function displayTitle(title: string | undefined): string | undefined {
  const words = title?.trim();
  if (!words) return undefined;
  return segmentsToText(segmentMentions(words)).replace(CUT_TOKEN, '@$1…');
}

export function sessionTitle(mark: SessionMark | undefined, entry: Pick<ConversationEntry, 'title'>): string {
  return displayTitle(mark?.title) ?? displayTitle(entry.title) ?? 'New session';
}

const MINUTE = 60_000;
const HOUR = 60;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

/** "now", "59m", "3h", "2d" or "5w". */
export function relativeAge(time: number | undefined, now: number): string {
  if (!time) return '';
  const minutes = Math.max(0, Math.round((now - time) / MINUTE));
  if (minutes < 1) return 'now';
  if (minutes < HOUR) return `${minutes}m`;
  if (minutes < DAY) return `${Math.round(minutes / HOUR)}h`;
  if (minutes < WEEK) return `${Math.round(minutes / DAY)}d`;
  return `${Math.round(minutes / WEEK)}w`;
}

/** One row for each session: where it first stands, with what was said of it last. */
export function uniqueConversations(rows: readonly ConversationEntry[]): ConversationEntry[] {
  return [...new Map(rows.map((row) => [row.id, row])).values()];
}

/** The sessions of each project, in the order of the list; those without a project belong to none. */
export function sessionsByProject(
  rows: readonly ConversationEntry[],
): ReadonlyMap<string, readonly ConversationEntry[]> {
  const projects = new Map<string, ConversationEntry[]>();
  for (const row of rows) {
    if (row.standalone) continue;
    const folder = row.project ?? row.directory;
    const sessions = projects.get(folder);
    if (sessions) sessions.push(row);
    else projects.set(folder, [row]);
  }
  return projects;
}

/** Sessions whose title holds the words. */
export function searchConversations(
  rows: readonly ConversationEntry[],
  query: string,
  marks: ReadonlyMap<string, SessionMark>,
): ConversationEntry[] {
  const words = query.trim().toLowerCase();
  return rows.filter((row) => sessionTitle(marks.get(row.id), row).toLowerCase().includes(words));
}
