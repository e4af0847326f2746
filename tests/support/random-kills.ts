import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ScriptedTurn } from '@varnok/code-cli/agent/scripted-model';
import type { SessionChange } from '@varnok/code-cli/sessions/session';
import { type CodeWorkspace, openCodeWorkspace } from './code-workspace';
import { runningPrograms } from './running-programs';
import type { TestService } from './service';

/*
 * Writes, sends and queues messages, lets an agent change files, and kills a process in the
 * middle of it. Then it starts again what a user would, and looks whether anything is missing.
 */

export const PROCESSES = ['page', 'browser', 'shell', 'code host'] as const;
export type ProcessName = (typeof PROCESSES)[number];

/** The agent renames a file, changes one and makes one, with words before and after it. */
const turn: ScriptedTurn = {
  again: true,
  steps: [
    {
      text: 'I change some files now, one after the other.',
      pace: 15,
      calls: [
        {
          tool: 'shell',
          input: { command: 'if [ -f a.txt ]; then mv a.txt b.txt; else mv b.txt a.txt; fi; sleep 0.2' },
        },
        { tool: 'shell', input: { command: 'echo more >> notes.txt; date +%s%N > made.txt' } },
      ],
    },
    { text: 'That is done, and here are some last words.', pace: 15 },
  ],
};

const YOLO = { mode: 'yolo', custom: { edit: 'allow', shell: 'allow', external_directory: 'allow' } } as const;
/** What was typed later than this before a kill may be lost, in milliseconds. */
const LAST_MOMENT = 1000;
/** As long as other tests look again. */
const LIMIT = 60_000;

/** The same numbers for the same seed. */
function randomNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

/** Answers what got lost or came twice, one sentence each. */
export async function killAtRandom(
  service: TestService,
  { victim, kills, seed }: { victim: ProcessName; kills: number; seed: number },
): Promise<string[]> {
  const random = randomNumbers(seed);
  const problems: string[] = [];
  let code = await openCodeWorkspace(service, [turn]);
  const directory = code.folder;
  await Promise.all(['a.txt', 'notes.txt'].map((name) => writeFile(join(directory, name), `${name}\n`)));
  // For every conversation: a kill may leave the first message in one that isn't open.
  await code.page.evaluate((permissions) => window.varnokDesktop.code.call('settings.write', { permissions }), YOLO);
  for (let round = 0; round < kills; round++) {
    const name = `${victim} ${seed}/${round}`;
    await clear(code);
    await untilRest(code);
    const files = await contents(directory);
    const sends = random(3);
    const writing = write(code, `m${seed}x${round}`, sends);
    await wait(200 + random(2500));
    const killed = performance.now();
    kill(code, victim);
    writing.stop();
    await writing.done;
    code = await comeBack(service, code, victim);

    const { sent, typed } = writing;
    const kept = typed.filter(({ at }) => at < killed - LAST_MOMENT).length;
    const rest = typed
      .slice(0, kept)
      .map(({ key }) => key)
      .join('');
    const missing = await untilEmpty(async () => {
      const draft = await code.composer.innerText();
      const known = await messages(code);
      return [
        ...sent.flatMap((text) => {
          const count = known.filter((each) => each === text).length + draft.split(text).length - 1;
          return count === 1 ? [] : [`${name}: “${text}” is there ${count} times`];
        }),
        ...(draft.includes(rest) ? [] : [`${name}: of “${rest}” the draft has “${draft}”`]),
      ];
    });
    problems.push(...missing);
    const [only = ''] = sent;
    if (sent.length === 1 && (await messages(code)).includes(only)) {
      await untilRest(code);
      // A first message makes a conversation; killed in the same moment, the page comes back to it all the same.
      await code.page.locator('.turns').getByText(only).first().waitFor();
      await clear(code);
      await code.say('/undo');
      const changed = await untilEmpty(async () => {
        const now = await contents(directory);
        return now === files ? [] : [`${name}: undo left ${now} instead of ${files}`];
      });
      problems.push(...changed);
    }
  }
  await code.close();
  return problems;
}

/** Types sentences and sends all but the last one, until it is stopped. */
function write({ page, composer }: CodeWorkspace, mark: string, sends: number) {
  const sent: string[] = [];
  let typed: { key: string; at: number }[] = [];
  let stopped = false;
  const work = async () => {
    await composer.click();
    for (let sentence = 0; !stopped; sentence++) {
      for (const key of `${mark}s${sentence} some words for the agent`) {
        if (stopped) return;
        await page.keyboard.press(key === ' ' ? 'Space' : key);
        typed.push({ key, at: performance.now() });
      }
      if (sentence >= sends) return;
      // Counts from the press on: whether it was taken is seen afterwards.
      sent.push(typed.map(({ key }) => key).join(''));
      typed = [];
      await page.keyboard.press('Enter');
    }
  };
  const done = work().catch(() => {});
  return {
    done,
    sent,
    get typed() {
      return typed;
    },
    stop: () => (stopped = true),
  };
}

/** Processes of the application that fit, by their command line and parent. */
function processes({ application }: CodeWorkspace, fits: (line: string, parent: number) => boolean): number[] {
  const shell = application.process.pid ?? 0;
  const programs = runningPrograms();
  const within = (id: number): number[] => [
    id,
    ...programs.filter(({ parent }) => parent === id).flatMap((each) => within(each.id)),
  ];
  const family = new Set(within(shell));
  return programs.flatMap(({ id, parent, command }) =>
    family.has(id) && id !== shell && fits(command.join(' '), parent) ? [id] : [],
  );
}

const isPage = (line: string) => line.includes('--type=renderer');

function kill(code: CodeWorkspace, victim: ProcessName): void {
  const shell = code.application.process.pid ?? 0;
  const isVictim = (line: string, parent: number) => {
    if (victim === 'page') return isPage(line);
    if (victim === 'browser') return parent === shell && line.includes('--remote-debugging');
    return victim === 'code host' && line.includes('desktop-host');
  };
  for (const id of victim === 'shell' ? [shell] : processes(code, isVictim)) {
    try {
      process.kill(id, 'SIGKILL');
    } catch {
      // Ended with the one before.
    }
  }
}

async function comeBack(service: TestService, code: CodeWorkspace, victim: ProcessName): Promise<CodeWorkspace> {
  if (victim === 'code host') return code;
  const { application, folder } = code;
  if (victim !== 'page') {
    await application.ended;
    const next = await openCodeWorkspace(service, [turn], { folder, application: application.folder });
    await next.composer.waitFor();
    return next;
  }
  // After a second crash within ten seconds it takes that long.
  const page = await application.connectAgain();
  const composer = page.getByRole('textbox', { name: 'Message Varnok Code' });
  await composer.waitFor();
  const say = async (text: string) => {
    await composer.click();
    await page.keyboard.type(text);
    await page.keyboard.press('Enter');
  };
  return { ...code, page, composer, say };
}

async function clear({ page, composer }: CodeWorkspace): Promise<void> {
  await composer.click();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Backspace');
}

/** Nothing is at work; what a kill has cut off may be waiting to be resumed. */
async function untilRest(code: CodeWorkspace): Promise<void> {
  const { page } = code;
  const stop = page.getByRole('button', { name: 'Stop', exact: true });
  await stop.waitFor({ state: 'detached', timeout: 60_000 }).catch(async () => {
    const thread = await page.locator('.turns').innerText();
    throw new Error(`The agent is still at work after a minute: ${thread.slice(-600)}`);
  });
  // The page may not have heard yet that a turn has begun.
  await untilEmpty(async () => ((await conversations(code)).every(({ ended }) => ended) ? [] : ['at work']));
}

/** Asks again for a while, as a person would look again. */
async function untilEmpty(find: () => Promise<string[]>): Promise<string[]> {
  for (const from = performance.now(); ; await wait(200)) {
    const found = await find().catch((error: Error) => [error.message]);
    if (found.length === 0 || performance.now() - from > LIMIT) return found;
  }
}

/** Texts of all messages that count or wait. */
const messages = async (code: CodeWorkspace) => (await conversations(code)).flatMap(({ texts }) => texts);

/** As the logs of the sessions tell it. */
async function conversations({ application }: CodeWorkspace): Promise<{ texts: string[]; ended: boolean }[]> {
  const root = join(application.codeHome, 'data/sessions');
  const logs = await Promise.all(
    (await readdir(root).catch(() => [])).map((id) => readFile(join(root, id, 'log.jsonl'), 'utf8').catch(() => '')),
  );
  return logs.map((log) => {
    const kept: { id: string; text?: string; type: string }[] = [];
    let queue: { text: string }[] = [];
    for (const line of log.split('\n').filter(Boolean)) {
      for (const change of [JSON.parse(line)].flat() as SessionChange[]) {
        if ('message' in change) {
          const { message } = change;
          const { id, type } = message;
          const text = message.type === 'user' ? message.text : undefined;
          if (!kept.some((each) => each.id === id)) kept.push({ id, type, text });
        } else if ('cut' in change) {
          const at = kept.findIndex(({ id }) => id === change.cut);
          if (at >= 0) kept.splice(at);
        } else if ('set' in change) queue = change.set.queue ?? queue;
      }
    }
    const texts = [...kept, ...queue].flatMap(({ text }) => text ?? []);
    return { texts, ended: (kept.at(-1)?.type ?? 'idle') === 'idle' };
  });
}

/** Names and contents of the project's files. */
async function contents(folder: string): Promise<string> {
  const names = (await readdir(folder)).filter((name) => name !== '.git').sort();
  const texts = await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')));
  return JSON.stringify(names.map((name, at) => [name, texts[at]]));
}
