import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { AssistantMessage, Message } from '@varnok/desktop/shared/session-records';
import { type CodeHostProcess, removeCodeHost, startCodeHost } from '../tests/support/code-host';

const CLOCK_TICKS = 100;

/** Runs something with a host and a project folder of its own. */
async function withHost<T>(
  work: (host: CodeHostProcess, folder: string) => Promise<T>,
  options: Parameters<typeof startCodeHost>[0] = {},
): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'varnok-bench-'));
  const host = await startCodeHost(options);
  try {
    return await work(host, folder);
  } finally {
    await removeCodeHost(host);
    await rm(folder, { recursive: true, force: true });
  }
}

/** Run by a process of its own, since the host starts cold too. */
const READ_AND_PARSE = `
  const { readdirSync, readFileSync } = require('node:fs');
  const from = performance.now();
  for (const name of readdirSync(process.argv[1])) {
    for (const line of readFileSync(process.argv[1] + '/' + name, 'utf8').split('\\n')) if (line) JSON.parse(line);
  }
  console.log(performance.now() - from);
`;

/**
 * How long a session of a thousand tool steps takes from the request until its
 * whole view has arrived, and how long reading and parsing its files takes alone.
 * Milliseconds.
 */
export async function openLongSession(steps = 1000): Promise<{ open: number; readAndParse: number }> {
  const home = await mkdtemp(join(tmpdir(), 'varnok-code-'));
  const { session, directory } = await writeLongSession(home, steps);
  const baseline: number[] = [];
  const open: number[] = [];
  for (let run = 0; run < 10; run++) {
    const folder = join(home, 'data/sessions', session);
    baseline.push(Number(execFileSync(process.execPath, ['-e', READ_AND_PARSE, folder], { encoding: 'utf8' })));
    const host = await startCodeHost({ home });
    const { stdout } = host.process;
    // What the reader does with the line is not the host's doing.
    stdout?.removeAllListeners('data');
    const arrived = new Promise<number>((resolve) =>
      stdout?.on('data', (bytes: Buffer) => bytes.includes('\n') && resolve(performance.now())),
    );
    const from = performance.now();
    host.write(`${JSON.stringify({ id: 1, method: 'session.open', params: { directory, id: session } })}\n`);
    open.push((await arrived) - from);
    await host.end();
  }
  await rm(home, { recursive: true, force: true });
  // The fastest run is the one that other programs disturbed least.
  return { open: Math.min(...open), readAndParse: Math.min(...baseline) };
}

/** A session as the host keeps it: the calls without results first, then what came of them. */
async function writeLongSession(home: string, steps: number): Promise<{ session: string; directory: string }> {
  const session = 'ses_00000000000000000000000000000001';
  const folder = join(home, 'data/sessions', session);
  const time = { created: 1, completed: 2 };
  const custom = { edit: 'ask', shell: 'ask', external_directory: 'ask' };
  const records = {
    id: session,
    directory: home,
    created: 1,
    title: 'Long',
    mode: 'build',
    permissions: { mode: 'ask', custom },
    choice: { kind: 'auto', profile: 'balanced' },
    goal: null,
    queue: [],
    stepsBack: [],
    unguarded: [],
  };
  await mkdir(folder, { recursive: true });
  await writeFile(
    join(folder, 'summary.json'),
    JSON.stringify({ id: session, directory: home, title: 'Long', activityAt: 1 }),
  );
  const lines: object[] = [{ set: records }];
  const put = (message: Message) => lines.push({ message });
  put({ type: 'user', id: 'msg_0', text: 'Do it all', time });
  for (let step = 1; step <= steps; step++) {
    const state = { status: 'running', input: { path: `src/file-${step}.ts` } };
    const message: AssistantMessage = {
      type: 'assistant',
      id: `msg_${step}`,
      model: { providerID: 'varnok', id: 'm' },
      content: [
        { type: 'text', id: 't', text: `Step ${step} of the work, and why it is needed.` },
        { type: 'tool', id: `call_${step}`, name: 'read', state },
      ],
      time,
    };
    put(message);
    const content = Array.from({ length: 60 }, (_, line) => `${line}  const value = compute(${step}, "${line}");`).join(
      '\n',
    );
    lines.push({ tool: { message: message.id, part: `call_${step}`, state: { status: 'completed', content } } });
  }
  put({ type: 'idle', id: 'msg_end', outcome: 'succeeded', time });
  await writeFile(join(folder, 'log.jsonl'), lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
  return { session, directory: home };
}

/** While one session streams text: views a second, and the share of one core that the host takes. */
export async function streamText(seconds = 4): Promise<{ viewsPerSecond: number; core: number }> {
  const text = 'One more sentence that arrives word by word. '.repeat(seconds * 60);
  const script = { turns: [{ steps: [{ text, pace: 2 }] }] };
  return withHost(
    async (host, folder) => {
      const session = await host.send(folder, 'Write');
      await host.until(session, ({ view }) => Object.keys(view.liveText).length > 0);
      const [from, cpu, count] = [performance.now(), await cpuSeconds(host), host.events.length];
      await wait(seconds * 1000);
      const passed = (performance.now() - from) / 1000;
      const views = host.events.slice(count).filter(({ event }) => event === 'view' || event === 'view.part').length;
      return { viewsPerSecond: views / passed, core: ((await cpuSeconds(host)) - cpu) / passed };
    },
    { script },
  );
}

/**
 * Sessions at work at once, each interrupted by itself: the time until all have stopped, by that in which
 * as many plain commands end when they are killed, and the longest of a single one in milliseconds.
 */
export async function interruptSessions(count = 20): Promise<{ slowest: number; ratio: number }> {
  const steps = [{ calls: [{ tool: 'shell', input: { command: 'while true; do echo working; sleep 0.01; done' } }] }];
  const talk = { steps: [{ text: 'Going on and on. '.repeat(20_000), pace: 2 }], again: true };
  const script = { turns: [...Array.from({ length: count / 2 }, () => ({ steps })), talk] };
  return withHost(
    async (host, folder) => {
      const custom = { edit: 'allow', shell: 'allow', external_directory: 'allow' };
      await host.call('settings.write', { permissions: { mode: 'yolo', custom } });
      const sessions = await Promise.all(Array.from({ length: count }, () => host.send(folder, 'Work')));
      await wait(1500);
      const commands = sessions.map(() => spawn('sleep', ['600']));
      const [times, plain]: [number[], number[]] = [[], []];
      for (const [at, session] of sessions.entries()) {
        const from = performance.now();
        await host.call('session.interrupt', { directory: folder, session });
        await host.rest(session);
        const between = performance.now();
        commands[at]?.kill();
        await once(commands[at] ?? host.process, 'close');
        times.push(between - from);
        plain.push(performance.now() - between);
      }
      return { slowest: Math.max(...times), ratio: sum(times) / sum(plain) };
    },
    { script },
  );
}

const sum = (values: readonly number[]) => values.reduce((all, value) => all + value, 0);

async function cpuSeconds(host: CodeHostProcess): Promise<number> {
  // Fields 14 and 15, counted after the name, which may hold blanks.
  const fields = (await readFile(`/proc/${host.process.pid}/stat`, 'utf8')).split(') ')[1]?.split(' ') ?? [];
  return (Number(fields[11]) + Number(fields[12])) / CLOCK_TICKS;
}
