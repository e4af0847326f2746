import { mkdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { testFolder } from '@varnok/common/test-folder';
import { expect, test, vi } from 'vitest';
import { namesFolder } from './named-folder';

test.each([
  ['cp dist/app.js PROJECT/dist/', true],
  ['cp dist/app.js ../../my shop/', false],
  ['cp dist/app.js "../../my shop/dist/"', true],
  ['cd .. && cd .. && cp -r trees/a/dist "my shop"', true],
  ['rsync -a dist/ "$HOME"/"my shop"/', true],
  ["sh -c 'cp dist/app.js $HOME/linked'", true],
  ['cp dist/app.js ~/linked/dist', true],
  ['TO=$HOME/linked; cp dist/app.js "${TO}/dist"', true],
  ['git -C ../../linked apply --directory=. a.patch', true],
  ['git --work-tree=../../linked checkout .', true],
  ['cp a "$(git worktree list | head -1 | cut -d\' \' -f1)"', true],
  ['cd ..; npm test > ../log.txt', false],
  ['echo $TO ~ ..', false],
])('whether “%s” in a worktree names the user’s own checkout', async (command, expected) => {
  const home = await testFolder();
  const [project, worktree] = [join(home, 'my shop'), join(home, 'trees/a')];
  for (const folder of [project, worktree]) await mkdir(folder, { recursive: true });
  await symlink(project, join(home, 'linked'));
  vi.stubEnv('HOME', home);
  expect(await namesFolder(project, command.replace('PROJECT', project), worktree)).toBe(expected);
});
