import type { ModelChoice, SentImage } from '@varnok/desktop/shared/code-records';
import { markedName } from '@varnok/desktop/shared/message-texts';
import type { AttachedFile, SkillRef, UserMessage } from '@varnok/desktop/shared/session-records';
import type { CodeHost } from '../host/code-host';
import { filesMustRest } from './history';
import { newMessageId, type Session } from './session';
import { nameSession } from './title';

/** A message as it comes from the composer. */
export interface Sent {
  id?: string;
  text: string;
  images: SentImage[];
  files: AttachedFile[];
  skills: SkillRef[];
}

/** Every picture and file in the order sent, under the names the thread knows them by. */
export function userMessage({ id, text, images, files, skills }: Sent): UserMessage {
  const sent = [
    ...images.map((image) => ({
      name: markedName(image.name, image.marks),
      mime: image.mime,
      data: image.data,
      ...(image.mention ? { mention: image.mention } : {}),
    })),
    ...files,
  ];
  if (!text.trim() && sent.length === 0) throw new Error('Write a message first.');
  return {
    type: 'user',
    // Only such ids offer rewind, fork and diffs.
    id: id && /^msg_[a-zA-Z0-9]+$/.test(id) ? id : newMessageId(),
    text,
    ...(sent.length > 0 ? { files: sent } : {}),
    ...(skills.length > 0 ? { skills } : {}),
    time: { created: Date.now() },
  };
}

/** A message may be sent again after a lost answer. */
export function hasArrived(session: Session, id: string): boolean {
  const { queue, returned = [] } = session.records;
  return session.message(id) !== undefined || [...queue, ...returned].some((message) => message.id === id);
}

/** A message that gets no turn comes back to the user, whose page puts it into the draft. */
export function giveBack(session: Session, message: UserMessage): void {
  const { queue, returned = [] } = session.records;
  session.keep({ set: { queue: queue.filter(({ id }) => id !== message.id), returned: [...returned, message] } });
}

/** Gives a session its next message, unless it came already. */
export async function deliver(host: CodeHost, session: Session, message: UserMessage, choice: ModelChoice) {
  if (hasArrived(session, message.id)) return;
  filesMustRest(session);
  const model = choice.kind === 'manual' ? choice.id : undefined;
  session.keep({ set: { choice } });
  host.work.begin(session, message);
  nameSession(session);
  // Whoever gets the answer has the state that belongs to it.
  host.views.flush(session);
  const change = { activityAt: Date.now(), lastMessage: message.id, ...(model ? { lastModel: model } : {}) };
  // The message is kept by now. Told that the disk is full, the user would send it again to a task that runs.
  await host.sessions.update(session.id, change).catch(() => {});
}
