import { chmod, mkdir, rm, stat, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { codePaths } from './code-paths';
import { conversationWorkspaces, isManagedWorktree } from './conversation-workspaces';
import { testFolder } from './test-folder';

const home = async () => codePaths(await testFolder());

test('conversation folders are private and known by their place', async () => {
  const paths = await home();
  const workspaces = conversationWorkspaces(paths);
  const folder = await workspaces.create();
  const draft = await workspaces.prepareDraft();
  for (const made of [folder, draft]) {
    expect((await stat(made)).mode & 0o777).toBe(0o700);
    expect(workspaces.isInternal(made)).toBe(true);
  }
  expect(await workspaces.exists(folder)).toBe(true);
  for (const other of [join(folder, 'inside'), join(folder, '../other'), paths.data, join(draft, 'inside')]) {
    expect(workspaces.isInternal(other)).toBe(false);
  }
});

test('folders that others can read, and links, are refused', async () => {
  const paths = await home();
  const workspaces = conversationWorkspaces(paths);
  const draft = await workspaces.prepareDraft();
  await chmod(draft, 0o755);
  await expect(workspaces.prepareDraft()).rejects.toThrow('Conversations require private working directories.');
  await rm(draft, { recursive: true });
  await mkdir(join(paths.root, 'elsewhere'), { mode: 0o700 });
  await symlink(join(paths.root, 'elsewhere'), draft);
  await expect(workspaces.prepareDraft()).rejects.toThrow('Conversations require private working directories.');

  const linked = join(await workspaces.create(), '../session-abc123');
  await symlink(join(paths.root, 'elsewhere'), linked);
  expect(await workspaces.exists(linked)).toBe(false);
});

test.each([
  ['run-0f8b2c1e-0000-4000-8000-00000000abcd', true],
  ['run-0f8b2c1e-0000-4000-8000-00000000abcd/packages/app', true],
  ['run-0f8b2c1e-0000-4000-8000-00000000abcd/../other', false],
  ['run-0f8b2c1e-0000-4000-8000-00000000abcd0', false],
  ['other', false],
  ['', false],
])('worktree "%s"', (path, managed) => {
  expect(isManagedWorktree('/home/me/data', `/home/me/data/worktrees/${path}`)).toBe(managed);
});
