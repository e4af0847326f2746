import { testFolder } from '@varnok/common/test-folder';
import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import type { CodeHost } from '../host/code-host';
import { createConversations } from '../host/conversations';
import { finishStepBack } from '../sessions/history';
import { Session, type SessionRecords } from '../sessions/session';
import { sessionMethods } from './session-methods';

test.each(['session.retry', 'session.delete'] as const)('%s waits until the files are restored', async (name) => {
  const [directory, store] = [await testFolder(), await testFolder()];
  const records = { id: 'ses_a', directory, stepsBack: [{ message: 'b', files: [], unfinished: true }] };
  const session = new Session(
    records as unknown as SessionRecords,
    () => {},
    () => {},
  );
  for (const id of ['a', 'b']) session.keep({ message: { type: 'user', id, text: 'Go' } as Message });
  const sessions = { open: async () => session, loaded: () => session, summary: () => undefined, summaries: () => [] };
  const host = { sessions, work: { running: () => [] }, folders: { isBusy: () => false } } as unknown as CodeHost;
  Object.assign(host, { conversations: createConversations(host) });
  finishStepBack(session, store);
  const asked = sessionMethods[name](host, { directory, session: 'ses_a', id: 'ses_a' }, name);
  await expect(asked).rejects.toThrow('Wait until the files are restored.');
});
