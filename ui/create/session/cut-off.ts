/** Sessions of which something asked for was not begun, because Create was left while it waited for its turn. */
const sessions = new Set<string>();

export const CUT_OFF = 'Not everything was made, because you left Create. Generate again to go on.';

export const noteCutOff = (session: string) => sessions.add(session);
/** Tells it once. */
export const takeCutOff = (session: string) => sessions.delete(session);
