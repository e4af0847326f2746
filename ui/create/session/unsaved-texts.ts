import { isRecord } from '@varnok/desktop/shared/values';
import { persistent, perWindow } from '@varnok/shell/lib/storage';
import type { OpenSession, Studio } from '../studio';

type Texts = Readonly<Record<string, string>>;

const textsKey = (user: string, session: string) => `varnok-create-texts:${user}:${session}`;
/** Nothing of a temporary canvas outlives the window. */
export const areaOf = ({ temporary }: OpenSession) => (temporary ? perWindow : persistent);

/** Instructions that the service didn't get before the session was left. */
export function unsavedTexts(user: string, session: OpenSession): Texts {
  const stored = areaOf(session).readJson(textsKey(user, session.id));
  const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string';
  return Object.fromEntries(isRecord(stored) ? Object.entries(stored).filter(isText) : []);
}

/** Has the given texts stand for what the page and its storage held of this session. */
function keepTexts({ userId, store }: Studio, session: OpenSession, texts: Texts): void {
  store.setState({ texts });
  const key = textsKey(userId, session.id);
  if (Object.keys(texts).length > 0) areaOf(session).writeJson(key, texts);
  else areaOf(session).remove(key);
}

/** Notes what is being written in a bubble. */
export function setText(studio: Studio, node: string, text: string): void {
  const { session, texts } = studio.store.getState();
  if (session) keepTexts(studio, session, { ...texts, [node]: text });
}

/** Forgets the texts that their nodes hold by now, and those whose nodes have gone; a new one may still be on its way. */
export function forgetSavedTexts(studio: Studio): void {
  const { session, texts, edited } = studio.store.getState();
  if (!session) return;
  const nodes = new Map(session.graph.nodes.map((node) => [node.id, node]));
  const isOpen = ([id, text]: [string, string]) =>
    nodes.has(id) ? (nodes.get(id)?.prompt ?? '') !== text : id === edited;
  const open = Object.entries(texts).filter(isOpen);
  if (open.length < Object.keys(texts).length) keepTexts(studio, session, Object.fromEntries(open));
}
