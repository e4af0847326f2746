import type { ChatPart, ChatSendRequest } from '@varnok/desktop/shared/service-records';
import { expect, test } from 'vitest';
import { type ChatDraft, draftOf, emptyDraft, readDraftRecord, withDraft, withoutPending, withoutSent } from './drafts';

const menu = { id: 'menu', kind: 'attachment' };
const photo = { id: 'photo', name: 'photo.png' };
const offer = { id: 'offer', name: 'offer.pdf', kind: 'pdf' as const };
const file = ({ id }: { id: string }): ChatPart => ({ type: 'file', id });
const draft = (text: string, ...attachments: ChatDraft['attachments']): ChatDraft => ({
  ...emptyDraft,
  text,
  parts: [...attachments.map(file), { type: 'text', text }],
  attachments,
});
const request = (more: Partial<ChatSendRequest>): ChatSendRequest => ({
  key: 'k',
  text: 'Hi',
  attachments: [],
  selection: { model: 'auto', effort: 'default', profile: 'balanced', search: true },
  ...more,
});

test('what was stored is read again, and whatever is broken counts as empty', () => {
  const record = withDraft(readDraftRecord(undefined), draft('About the menu', photo), menu);
  expect(readDraftRecord(JSON.parse(JSON.stringify(record)))).toEqual(record);
  for (const broken of [null, [], 'text', { text: 4, parts: [{ type: 'image', options: {} }], fileDrafts: 'no' }]) {
    expect(readDraftRecord(broken)).toMatchObject({ ...emptyDraft, fileDrafts: {} });
  }
  expect(readDraftRecord({ text: 'Hi', attachments: [photo] }).parts).toEqual([
    { type: 'text', text: 'Hi' },
    { type: 'file', id: 'photo' },
  ]);
});

test('an older record about one file opens with that file', () => {
  const record = readDraftRecord({ text: 'Shorter', fileContext: menu, send: request({ fileContext: menu }) });
  expect(record).toMatchObject({ text: '', activeFile: menu, send: { key: 'k' } });
  expect(draftOf(record, menu).text).toBe('Shorter');
});

test('a message about a file is pending for the whole conversation, until it is given up', () => {
  const send = request({ fileContext: menu });
  const pending = withDraft(withDraft(readDraftRecord(null), draft('Main'), undefined), { ...draft('Hi'), send }, menu);
  expect(pending).toMatchObject({ text: 'Main', send });
  expect(withDraft(pending, draft('Hi'), menu).send).toBeNull();
  const given = withoutPending(pending, 'k');
  expect([given.send, draftOf(given, menu)]).toEqual([null, draft('Hi')]);
  expect(withoutPending(pending, 'another')).toEqual(pending);
});

test('what a message took along stays in no draft, and the words of the others stay', () => {
  const main = withDraft(readDraftRecord(null), draft('Main', photo, offer), undefined);
  const record = withDraft(main, draft('About the menu', photo), menu);
  const afterMain = withoutSent(record, request({ attachments: ['photo', 'offer'] }));
  expect(draftOf(afterMain, undefined)).toEqual(emptyDraft);
  expect(draftOf(afterMain, menu)).toEqual(draft('About the menu'));
  const afterFile = withoutSent(record, request({ attachments: ['photo'], fileContext: menu }));
  expect(draftOf(afterFile, menu)).toEqual(emptyDraft);
  expect(draftOf(afterFile, undefined)).toEqual(draft('Main', offer));
});
