import { execFileSync } from 'node:child_process';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { testFolder } from '@varnok/common/test-folder';
import type { Message } from '@varnok/desktop/shared/session-records';
import { expect, test } from 'vitest';
import type { CodeHost } from '../host/code-host';
import { createCheckpoints } from './checkpoints';
import { userSaves } from './command-changes';
import { undo } from './history';
import { Session, type SessionRecords } from './session';

/*
 * Work as dice have it: commands of an agent, and edits by the user before, while and after they run. Each
 * task is undone, and another message ends redo. Every word ever written must then still be somewhere.
 */

const COMMANDS = [
  'gzip -f $A',
  'tar czf all.tgz $A $B && rm $A $B',
  'cp $A $B && rm $A',
  'mv $A $B',
  'mkdir -p sub && mv $A sub/',
  'mv "$OUTSIDE"/* $A',
  'mv .env.local .env',
  'cp $A .env',
  'rm -f .env $A',
  'sed -i "s/^/more /" .env $A',
  'git clean -fdxq',
  'git stash -qu',
  'git stash -q; git stash pop -q',
  'git checkout -q -- .',
  'git checkout -q other',
  'git merge -q other',
  'git add -A; git commit -qm next',
  'git reset -q --hard',
  'mv $A next; mv next $(echo $A | tr a-z A-Z)',
  'mv sub old; mv $A sub',
  'ln -f $A $B',
  'echo $A >> .gitignore',
  'echo > .gitignore',
  'split -l 1 $A part-; rm $A',
  'find . -name "*.txt" -not -path "./.git/*" -delete',
];
const FILES = ['a.txt', 'b.txt', 'sub/c.txt', 'sub/d.md', '.env', '.env.local'];

/** The same numbers for the same start. */
function dice(start: number) {
  let state = start;
  const below = (count: number) => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    return Math.floor((state / 0x80000000) * count);
  };
  return { below, one: (list: readonly string[]) => list[below(list.length)] ?? '' };
}

/** All words of the user's in a folder, each with the files in which it stands. */
async function wordsIn(folder: string, words = new Map<string, Set<string>>()) {
  for (const entry of await readdir(folder, { withFileTypes: true, recursive: true }).catch(() => [])) {
    const path = join(entry.parentPath, entry.name);
    if (!entry.isFile() || path.includes('/.git/')) continue;
    const bytes = await readFile(path);
    const text = bytes[0] === 0x1f && bytes[1] === 0x8b ? gunzipSync(bytes) : bytes;
    for (const [word] of text.toString('latin1').matchAll(/\bword\d+\b/g)) {
      words.set(word, (words.get(word) ?? new Set()).add(path));
    }
  }
  return words;
}

async function live(start: number, tasks: number): Promise<string[]> {
  const { below, one } = dice(start);
  const [folder, store, outside] = [await testFolder(), await testFolder(), await testFolder()];
  const who = { GIT_AUTHOR_NAME: 'A', GIT_AUTHOR_EMAIL: 'a@b', GIT_COMMITTER_NAME: 'A', GIT_COMMITTER_EMAIL: 'a@b' };
  const run = (line: string, names = {}) => {
    const env = { ...process.env, ...who, ...names, OUTSIDE: outside };
    // Many fail, as those of agents do.
    const quiet = `{ ${line}\n} 2> /dev/null || true`;
    return execFileSync('bash', ['-c', quiet], { cwd: folder, env, encoding: 'latin1' });
  };
  let words = 0;
  const told: string[] = [];
  const edit = async () => {
    const path = join(folder, one(FILES));
    const lines = (await readFile(path, 'utf8').catch(() => '')).split(/(?<=\n)/);
    lines.splice(below(lines.length), 0, `word${++words}\n`);
    const isVarnoks = below(2) === 0;
    told.push(`${isVarnoks ? 'Varnok' : 'another editor'} writes word${words} into ${relative(folder, path)}`);
    if (isVarnoks) await userSaves(store, path, lines.join('')).catch(() => {});
    // A folder may lie there by now.
    await mkdir(dirname(path), { recursive: true }).catch(() => {});
    await writeFile(path, lines.join('')).catch(() => {});
  };

  run('git init -q -b main; echo ".env*" > .gitignore');
  for (let at = 0; at < 10; at++) await edit();
  run(
    'git add -A; git commit -qm first; git checkout -qb other; echo more >> a.txt; git commit -qam more; git checkout -q main',
  );
  const records = { id: 'ses_a', directory: folder, unguarded: [], stepsBack: [] };
  const session = new Session(
    records as unknown as SessionRecords,
    () => {},
    () => {},
  );
  const host = {
    work: { running: () => [] },
    sessions: { filesFolder: () => join(store, 'files') },
    paths: { data: store },
  } as unknown as CodeHost;

  for (let task = 0; task < tasks; task++) {
    const id = `msg_${task}`;
    session.keep({ message: { type: 'user', id, text: 'Go' } as Message });
    const checkpoints = createCheckpoints({
      session,
      turn: id,
      store: join(store, 'files'),
      cache: store,
      enabled: () => true,
    });
    const ever = new Map<string, Set<string>>();
    for (let command = 0; command < 2; command++) {
      await edit();
      await writeFile(join(outside, 'new'), `word${++words}\n`);
      const end = await checkpoints.aroundCommand();
      await wordsIn(folder, ever);
      const [line, A, B] = [one(COMMANDS), one(FILES), one(FILES)];
      told.push(`$ ${line.replaceAll('$A', A).replaceAll('$B', B)}`);
      run(line, { A, B });
      await wordsIn(folder, ever);
      if (below(2) === 0) await edit();
      await wordsIn(folder, ever);
      await end();
    }
    if (below(2) === 0) await edit();
    await wordsIn(folder, ever);
    const named = new Set(session.records.lost?.map(({ path }) => path));
    const { notice = '' } = await undo(host, session);
    told.push(`undone. ${notice}`);
    session.keep({ cut: id }, { set: { stepsBack: [], lost: [] } });
    const left = await wordsIn(outside, await wordsIn(join(store, 'undone'), await wordsIn(folder)));
    const history = run('git log --all --reflog -p -m --text --format=; git diff --cached --text');
    for (const [word, paths] of ever) {
      if (left.has(word) || new RegExp(`\\b${word}\\b`).test(history) || [...paths].some((path) => named.has(path)))
        continue;
      return [...told, `${word} is lost.`];
    }
  }
  return [];
}

test.each([5, 53])(
  'whatever ran and was undone, all that the user ever wrote can still be had (%i)',
  async (start) => {
    expect(await live(start, 2)).toEqual([]);
  },
  60_000,
);
