import type { Session } from './session';

const MAX_TITLE = 80;
const UNNAMED = 'New session';

/** The first words of a session name it until its user does. */
export function titleFrom(text: string): string {
  const title = text
    .split('\n')
    .map((each) => each.trim())
    .find(Boolean);
  if (title === undefined) return UNNAMED;
  if (title.length <= MAX_TITLE) return title;
  // Not within a character.
  const beginning = title.slice(0, MAX_TITLE - 1).replace(/[\ud800-\udbff]$/, '');
  return `${beginning.trimEnd()}…`;
}

const titles = (messages: Session['messages']) =>
  messages.flatMap((message) => (message.type === 'user' ? [titleFrom(message.metadata?.title ?? message.text)] : []));

/** Names a session after the first message with words that still counts; a name that its user gave stays. */
export function nameSession(session: Session): void {
  const { title } = session.records;
  if (title !== UNNAMED && !titles(session.messages).includes(title)) return;
  const next = titles(session.visible()).find((each) => each !== UNNAMED) ?? UNNAMED;
  if (next !== title) session.keepIfPossible({ set: { title: next } });
}
