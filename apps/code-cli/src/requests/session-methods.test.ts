import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import type { SendReply } from '@varnok/desktop/shared/code-records';
import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test, vi } from 'vitest';
import type { CodeHost } from '../host/code-host';
import { createConversations } from '../host/conversations';
import { createFolders } from '../host/folders';
import { finishStepBack } from '../sessions/history';
import { Session, type SessionRecords } from '../sessions/session';
import { createSessionStore } from '../sessions/session-store';
import { sessionMethods } from './session-methods';

test.each(['session.retry', 'session.delete'] as const)('%s waits until the files are restored', async (name) => {
  const [directory, store] = [await testFolder(), await testFolder()];
  // So many take longer than the request does until it looks.
  const files = Array.from({ length: 500 }, (_, at) => ({ path: join(directory, `${at}.txt`), from: null, to: null }));
  const records = { id: 'ses_a', directory, stepsBack: [{ message: 'b', files, unfinished: true }] };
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

test('a first message for which the disk has no room leaves no session, and begins in the same mode when it goes again', async () => {
  const directory = await testFolder();
  const sessions = await createSessionStore({ root: await testFolder(), changed() {}, opened() {} });
  let isFull = true;
  const begin = (session: Session, message: Message) => {
    if (isFull) throw new Error('The disk is full.');
    session.keep({ message });
  };
  const host = {
    sessions,
    // No folder: what is saved there would outlast the test.
    paths: { data: import.meta.filename },
    emit() {},
    work: { running: () => [], begin },
    views: { send() {}, forget() {}, flush() {} },
    waitingSends: { list: () => [], forget() {} },
    workspaces: { isInternal: () => false },
    settings: { current: { permissions: { mode: 'yolo' } } },
  } as unknown as CodeHost;
  Object.assign(host, { conversations: createConversations(host), folders: createFolders(host) });
  host.folders.changeDraft(directory, { mode: 'plan' });
  const message = {
    directory,
    session: null,
    text: 'Go',
    images: [],
    files: [],
    skills: [],
    choice: { kind: 'auto', profile: 'balanced' },
  };
  const send = () => sessionMethods['session.send'](host, { ...message, id: 'msg_a' }, 'session.send');
  await expect(send()).rejects.toThrow('The disk is full.');
  expect(sessions.summaries()).toEqual([]);
  isFull = false;
  // For the list there is still no room.
  vi.spyOn(sessions, 'update').mockRejectedValue(new Error('The disk is full.'));
  const { session = '' } = (await send()) as SendReply;
  expect(sessions.loaded(session)?.records.mode).toBe('plan');
});
