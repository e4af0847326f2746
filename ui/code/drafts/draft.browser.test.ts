import { persistent } from '@varnok/shell/lib/storage';
import { expect, test } from 'vitest';
import type { ComposerValue } from '../message/composer-value';
import { createDraft, type Draft } from './draft';
import { readDraftComments, readDraftImages, writeDraftImages } from './image-drafts';
import { DRAFT_KEY } from './stored-draft';

const text = (words: string): ComposerValue => ({ text: words, blocks: [] });
const comment = (id: string) => ({
  id,
  url: 'https://a.example/',
  comment: id,
  image: null,
  selector: 'p',
  tag: 'p',
  text: '',
});
const picture = (id: string) => ({ id, mime: 'image/png' as const, data: 'AA==', name: id, inline: false, url: '' });
/** What a user sees of it. */
const shown = (draft: Draft) => {
  const { images, comments, isSending } = draft.outline.getState();
  return [draft.read().text, images.map(({ id }) => id), comments.map(({ id }) => id), isSending];
};

async function begun(key: string, ...stored: string[]): Promise<Draft> {
  await writeDraftImages(key, stored.map(picture));
  const draft = createDraft(key);
  draft.begin();
  await expect.poll(() => draft.outline.getState().images.length).toBe(stored.length);
  return draft;
}

test('a refused message comes back whole, in front of what came meanwhile', async () => {
  const draft = await begun(crypto.randomUUID(), 'a');
  draft.addComment(comment('first'));
  draft.set(text('Fix it'));
  draft.send();
  expect(shown(draft)).toEqual(['', [], [], true]);
  draft.addComment(comment('second'));
  draft.set(text('and test'));
  draft.refused();
  expect(shown(draft)).toEqual(['Fix it\nand test', ['a'], ['first', 'second'], false]);
});

test('all that came since the first message follows its conversation, but not out of a draft that was opened again', async () => {
  const draft = await begun(crypto.randomUUID(), 'a');
  const session = await begun(crypto.randomUUID());
  draft.set(text('Fix it'));
  draft.send();
  draft.set(text('and te'));
  draft.addComment(comment('late'));
  const reading = draft.add([new File(['x'], 'b.png', { type: 'image/png' })]);
  session.set(text('st'));
  draft.moveTo(session);
  draft.arrived();
  await reading;
  expect(shown(draft)).toEqual(['', [], [], false]);
  expect(shown(session)).toEqual(['and test b.png ', [expect.any(String)], ['late'], false]);

  draft.set(text('Another'));
  draft.send();
  draft.begin();
  draft.moveTo(session);
  draft.arrived();
  expect(shown(session)[0]).toBe('and test b.png ');
});

test('pictures that were still being read follow the first message into a conversation that is not open', async () => {
  const draft = await begun(crypto.randomUUID());
  const session = createDraft(crypto.randomUUID());
  draft.set(text('Fix it'));
  draft.send();
  const reading = ['a', 'b'].map((name) => draft.add([new File(['x'], `${name}.png`, { type: 'image/png' })]));
  draft.moveTo(session);
  draft.arrived();
  await Promise.all(reading);
  await session.loaded();
  session.begin();
  await expect.poll(() => session.outline.getState().images.map(({ name }) => name)).toEqual(['a.png', 'b.png']);
});

test('after a reload during a send the message leaves its draft once a conversation holds it', async () => {
  const key = crypto.randomUUID();
  const before = await begun(key, 'sent');
  before.set(text('Fix it'));
  const { id } = before.send();
  const unchanged = await begun(key, 'sent');
  expect(unchanged.send().id).toBe(id);

  before.set(text('and test'));
  const draft = await begun(key, 'sent');
  expect(shown(draft)).toEqual(['Fix it\nand test', ['sent'], [], false]);
  draft.settle(() => false);
  expect(draft.read().text).toBe('Fix it\nand test');
  draft.settle((message) => message === id);
  expect(shown(draft)).toEqual(['and test', [], [], false]);
  await expect.poll(async () => (await readDraftImages(key)).length).toBe(0);

  // A kill may also take the moment of sending from the storage.
  const late = await begun(key);
  late.set(text('and more'));
  const stored = persistent.read(DRAFT_KEY + key) ?? '';
  const last = late.send();
  persistent.write(DRAFT_KEY + key, stored);
  const again = await begun(key);
  expect(again.read().text).toBe('and more');
  again.settle((message) => message === last.id);
  expect(again.read().text).toBe('');
  // The same words anew are the next message.
  again.set(text('and more'));
  again.settle((message) => message === last.id);
  expect(again.read().text).toBe('and more');
});

test('comments on a page outlive a reload, until a conversation holds their message', async () => {
  const key = crypto.randomUUID();
  const comments = (draft: Draft) => draft.outline.getState().comments.map(({ id }) => id);
  const before = await begun(key, 'sent');
  before.addComment(comment('first'));
  const { id } = before.send();
  before.addComment(comment('second'));
  await expect.poll(async () => (await readDraftComments(key)).length).toBe(2);

  const draft = await begun(key, 'sent');
  await expect.poll(() => comments(draft)).toEqual(['first', 'second']);
  draft.settle((message) => message === id);
  expect(comments(draft)).toEqual(['second']);
  await expect.poll(async () => (await readDraftComments(key)).length).toBe(1);
});

test('more words draw nothing anew', async () => {
  const draft = await begun(crypto.randomUUID(), 'a');
  const skill = { kind: 'skill' as const, skill: { id: 't', name: 't', path: undefined }, start: 4, end: 6 };
  draft.set({ text: 'Run $t', blocks: [skill] });
  const drawn = draft.outline.getState();
  draft.change({ text: 'Run $t now', blocks: [{ ...skill, skill: { ...skill.skill } }] });
  expect(draft.outline.getState()).toBe(drawn);
  draft.change({ text: 'Now run $t', blocks: [{ ...skill, start: 8, end: 10 }] });
  expect(draft.outline.getState()).toBe(drawn);
});
