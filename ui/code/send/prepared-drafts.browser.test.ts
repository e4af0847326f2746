import { appshotQueue } from '@varnok/shell/appshots/appshot-queue';
import { expect, test } from 'vitest';
import { draftOf } from '../drafts/drafts';
import { startWorkspace } from '../testing/start-workspace';
import { stubHost, userMessage } from '../testing/stub-host';

const capture = (app: string, destination: 'automatic' | 'current' | 'new') => ({
  app,
  image: 'AA==',
  sound: false,
  destination,
});

test('appshots wait for the start, go into the draft and begin anew when that is meant', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  appshotQueue.push(capture('Mail', 'current'));
  const { store } = await startWorkspace({ folder: '/shop', session: 'a' });
  const apps = (key: string) =>
    draftOf(key)
      .outline.getState()
      .shots.map(({ app }) => app);
  await expect.poll(() => apps('a')).toEqual(['Mail']);
  for (const app of ['One', 'Two', 'Three', 'Four']) appshotQueue.push(capture(app, 'current'));
  expect(apps('a')).toEqual(['One', 'Two', 'Three', 'Four']);

  host.show('a', '/shop', { messages: [userMessage('msg_1', 'Hello')] });
  appshotQueue.push(capture('Notes', 'automatic'));
  await expect.poll(() => apps('/shop')).toEqual(['Notes']);
  expect(store.getState().active).toEqual({ folder: '/shop', session: null });
  appshotQueue.push({ error: 'The window is gone.' });
  expect(store.getState().notice).toBe('Could not take the appshot: The window is gone.');
});

test('a new skill is asked for with the skill that makes them, in the project', async () => {
  const host = stubHost({ rows: [{ id: 'a', directory: '/shop' }] });
  host.answers['skills.list'] = [{ id: 'skill-creator', name: 'Skill creator', path: '/s', available: true }];
  const { store, prepared } = await startWorkspace({ folder: '/shop', session: 'a' });
  await prepared.forSkill();
  expect(store.getState().active).toEqual({ folder: '/shop', session: null });
  expect(store.getState().restores.get('/shop')).toMatchObject({
    text: '$skill-creator Help me create a new skill. First ask whether it is for me (~/.varnok/skills) or for this project (.agents/skills).',
    skills: [{ id: 'skill-creator', mention: { start: 0, end: 14, text: '$skill-creator' } }],
  });
  await prepared.withApp({ id: 'linear', name: 'Linear' });
  expect(store.getState().restores.get('/shop')?.text).toBe('[@Linear](varnok://app/linear) ');
  expect(host.asked('session.setMode')).toEqual([{ directory: '/shop', mode: 'build' }]);
});
