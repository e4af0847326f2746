import type { CreateNode } from '@varnok/desktop/shared/service-records';
import { isRecord } from '@varnok/desktop/shared/values';
import type { OpenSession, Studio } from '../studio';
import { areaOf } from './unsaved-texts';

export const CUT_OFF = 'Not everything was made, because the window was closed or reloaded. Generate again to go on.';

const askedKey = ({ userId }: Studio, { id }: OpenSession) => `varnok-create-asked:${userId}:${id}`;

/** What is asked for waits here until everything before it is made; only the service goes on without the window. */
export const noteAsked = (studio: Studio, session: OpenSession, { id, key }: CreateNode) =>
  areaOf(session).writeJson(askedKey(studio, session), { id, key });
export const forgetAsked = (studio: Studio, session: OpenSession) => areaOf(session).remove(askedKey(studio, session));

/** Whether something was still waiting when the window closed. Tells it once. */
export function takeCutOff(studio: Studio, session: OpenSession): boolean {
  const asked = areaOf(session).readJson(askedKey(studio, session));
  forgetAsked(studio, session);
  return isRecord(asked) && session.graph.nodes.some(({ id, key }) => id === asked.id && key === asked.key);
}
