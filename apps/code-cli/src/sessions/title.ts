import type { UserMessage } from '@varnok/desktop/shared/session-records';
import { pictures } from './attachments';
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
  // Not within a character, and not within a word that leaves something before it.
  const beginning = title.slice(0, MAX_TITLE - 1).replace(/[\ud800-\udbff]$/, '');
  const words = title[beginning.length] === ' ' ? beginning : beginning.replace(/\s+\S*$/, '');
  return `${words.trimEnd()}…`;
}

/** Canvases, apps and the like stand in a message as links to Varnok itself. */
const MENTION = /\[(@[^\]]*)\]\(varnok:[^)]*\)/g;

const CANVAS = /^\[@[^\]]*\]\(varnok:\/\/canvas\/[^)]*\)/;

/** Leaves out what a message is about, as long as nothing is said yet: many begin with the same canvas. */
function fromFirstWord(text: string, pictures: readonly string[]): string {
  const rest = text.trimStart();
  const name = CANVAS.exec(rest)?.[0] ?? pictures.find((each) => rest.startsWith(each));
  return name ? fromFirstWord(rest.slice(name.length).replace(/^[\s,:;–—-]+/, ''), pictures) : rest;
}

/** What a session would be called after this message; canvases and pictures alone name none. */
export function titleOf(message: UserMessage): string {
  const { skills = [], metadata } = message;
  // Of a goal this is its objective, which has the mentions.
  const text = metadata?.title ?? message.text;
  const names = pictures(message).flatMap(({ mention }) => mention?.text ?? []);
  // From the end, so that the places before it stay true.
  const places = skills.flatMap(({ mention }) => mention?.start ?? []).sort((a, b) => b - a);
  const words = places.reduce((rest, at) => (rest[at] === '$' ? rest.slice(0, at) + rest.slice(at + 1) : rest), text);
  return titleFrom(fromFirstWord(words, names).replace(MENTION, '$1'));
}

/** Tells a fork from the other sessions, also where a list has no room for the end of a title. */
export function titleOfFork(title: string, others: readonly { title?: string }[]): string {
  const isFree = (name: string) => !others.some((each) => each.title === name);
  // The first words are still to come.
  if (title === UNNAMED || isFree(title)) return title;
  const original = title.replace(/^Fork(?: \d+)? of /, '');
  let name = `Fork of ${original}`;
  for (let number = 2; !isFree(name); number++) name = `Fork ${number} of ${original}`;
  return name;
}

const titles = (messages: Session['messages']) =>
  messages.flatMap((message) => (message.type === 'user' ? [titleOf(message)] : []));

/** Names a session after the first message with words that still counts; a name that its user gave stays. */
export function nameSession(session: Session): void {
  const { title, forkTitle, created } = session.records;
  // What a copy took over named its original.
  const own = (messages: Session['messages']) =>
    forkTitle === undefined ? messages : messages.filter(({ time }) => (time.created ?? 0) >= created);
  if (title !== UNNAMED && title !== forkTitle && !titles(own(session.messages)).includes(title)) return;
  const next = titles(own(session.visible())).find((each) => each !== UNNAMED) ?? forkTitle ?? UNNAMED;
  if (next !== title) session.keepIfPossible({ set: { title: next } });
}
