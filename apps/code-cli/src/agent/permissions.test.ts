import type { PermissionProfile } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import type { Session } from '../sessions/session';
import { changePermissions, decide, type SavedRules } from './permissions';

const custom = { edit: 'allow', shell: 'deny', external_directory: 'ask' } as const;
const rules = [
  { id: '1', directory: '/p', action: 'shell', resource: 'npm test' },
  { id: '2', directory: '/p', action: 'external_directory', resource: '/data' },
  { id: '4', directory: '/p', action: 'edit', resource: '/p/made.txt' },
  { id: '3', directory: null, action: 'webfetch', resource: 'https://a.example/' },
];

test.each<[PermissionProfile['mode'], string, string[], string]>([
  ['ask', 'edit', ['/p/a.txt'], 'ask'],
  ['ask', 'shell', ['npm test'], 'allow'],
  ['ask', 'shell', ['npm test && rm -rf /'], 'ask'],
  ['ask', 'external_directory', ['/data/sub'], 'allow'],
  ['ask', 'external_directory', ['/data/..drafts'], 'allow'],
  ['ask', 'external_directory', ['/data-2'], 'ask'],
  ['ask', 'external_directory', ['/data', '/etc'], 'ask'],
  ['ask', 'webfetch', ['https://a.example/'], 'allow'],
  ['ask', 'patch', ['/p/made.txt'], 'allow'],
  ['ask', 'write', ['/p/made.txt/now a folder'], 'ask'],
  // Leave to edit a file is none to delete it.
  ['ask', 'delete', ['/p/made.txt'], 'ask'],
  ['custom', 'delete', ['/p/made.txt'], 'ask'],
  ['yolo', 'shell', ['anything'], 'allow'],
  ['custom', 'write', ['/p/a.txt'], 'allow'],
  // A rule saved earlier doesn't soften a refusal.
  ['custom', 'shell', ['npm test'], 'deny'],
  ['custom', 'tracker_create_issue', ['x'], 'ask'],
  ['custom', 'constructor', [], 'ask'],
])('%s: %s %j is %s', (mode, action, resources, decision) => {
  expect(decide({ action, resources, directory: '/p', profile: { mode, custom }, rules })).toBe(decision);
});

test('a rule of one project says nothing about another', () => {
  const request = { action: 'shell', resources: ['npm test'], profile: { mode: 'ask', custom }, rules } as const;
  expect(decide({ ...request, resources: ['npm test'], directory: '/other' })).toBe('ask');
});

test('what was allowed for a conversation ends when its permissions are chosen anew', () => {
  const forConversation = new Map(['a', 'b'].map((id) => [id, new Set(['https://shop.test'])]));
  const session = { id: 'a', keep: () => {}, live: { permissions: [] } } as unknown as Session;
  changePermissions(session, { forConversation } as unknown as SavedRules, { mode: 'ask', custom });
  expect([...forConversation.keys()]).toEqual(['b']);
});
