import { type ChildProcess, spawn } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { isInside } from '@varnok/common/is-inside';
import { behindLinks, shownPath } from '../files/paths';
import { filesNamedIn, noteCommand } from '../sessions/known-files';
import { listed } from '../sessions/undo-notice';
import { fileError, reachFile } from './file-access';
import { namesFolder } from './named-folder';
import { newMark, programEnvironment, rememberGroup, stopProgram } from './started-programs';
import { type Tool, ToolError } from './tool';

const DEFAULT_SECONDS = 120;
const MAX_SECONDS = 1800;
const MAX_OUTPUT = 30_000;
/** The page needs no more of a running command than what changed lately. */
const PROGRESS_MS = 200;
const PROGRESS_OUTPUT = 8000;
/** After the shell has ended a program it left in the background may keep its output open. */
const DRAIN_MS = 200;

export const runCommand: Tool = {
  name: 'shell',
  description:
    'Run a command in the project folder: builds, tests, Git and the like. Read, search and change files with the other ' +
    'tools. There is no terminal and nobody answers questions, so give options such as `--yes`. Of a long output the ' +
    'beginning and the end come back. Start a server in the background, as in `npm start > /tmp/server.log 2>&1 &`.',
  parameters: {
    type: 'object',
    required: ['command'],
    properties: {
      command: { type: 'string' },
      folder: {
        type: 'string',
        description: 'Where to run it, if not in the project folder. Each command starts anew there',
      },
      seconds: { type: 'integer', description: `Time limit, ${DEFAULT_SECONDS} unless given, ${MAX_SECONDS} at most` },
    },
  },
  changes: true,
  async run({ command, folder, seconds }, call) {
    if (typeof command !== 'string' || !command.trim()) throw new ToolError('Give a `command`.');
    const { host, session, signal } = call;
    const home = await behindLinks(session.directory);
    const cwd = folder === undefined ? home : await reachFile(folder, 'change', call);
    await call.allow({ action: 'shell', resources: [cwd === home ? command : commandIn(cwd, command, home)] });

    const limit = Math.min(typeof seconds === 'number' && seconds > 0 ? seconds : DEFAULT_SECONDS, MAX_SECONDS);
    const shell = await host.settings.shell();
    await stat(cwd).catch((error) => {
      throw fileError(error, cwd);
    });
    const elsewhere = isInside(home, cwd) ? [] : [cwd];
    // From a worktree, commands that name the user's own checkout bring changes there.
    const { project } = session.records;
    if (project && !isInside(project, cwd) && (await namesFolder(project, command, cwd))) elsewhere.push(project);
    const keepChanges = await call.checkpoints.aroundCommand(elsewhere);
    let shown = 0;
    try {
      const run = () => {
        // Right before the start: a stop that came earlier would not reach the command.
        signal.throwIfAborted();
        return execute(shell, command, {
          cwd,
          signal,
          limitMs: limit * 1000,
          onOutput(text) {
            const now = performance.now();
            if (now - shown < PROGRESS_MS) return;
            shown = now;
            call.progress({ content: text.slice(-PROGRESS_OUTPUT) });
          },
        });
      };
      const { result, changed } = await noteCommand(call, run, await filesNamedIn(command, cwd), ({ isCut }) => !isCut);
      const { output, exit, late } = result;
      const note = late
        ? `(Stopped after ${limit} seconds. Give it more with \`seconds\`, or run it in the background.)`
        : exit !== 0 && `(Exit code ${exit})`;
      const news = changed.length > 0 && `(Changed meanwhile: ${listed(session, changed)})`;
      return {
        content: [asRead(output).trimEnd(), note, news].filter(Boolean).join('\n') || '(No output)',
        metadata: { exit, ...(late && { stoppedAfter: limit }) },
        changed: await keepChanges(),
      };
    } catch (error) {
      // Half of a command may have run, and that must be undoable too.
      await keepChanges();
      throw signal.aborted ? signal.reason : fileError(error, shell);
    }
  },
};

/**
 * Where a command runs is a part of what the user allows. As a command itself this
 * means the same: without the folder it does nothing. Settings show it in one line.
 */
const commandIn = (cwd: string, command: string, home: string) =>
  `cd '${shownPath(home, cwd).replaceAll("'", "'\\''")}' || exit; ${command}`;

/** What a person would see at the end: without colours, and of a line written over and over only the last state. */
const asRead = (output: string) => output.replace(/\u001b\[[0-?]*[ -/]*[@-~]/g, '').replace(/^[^\n]*\r(?!\n|$)/gm, '');

interface Execution {
  cwd: string;
  signal: AbortSignal;
  limitMs: number;
  onOutput: (text: string) => void;
}

async function execute(shell: string, command: string, { cwd, signal, limitMs, onOutput }: Execution) {
  const mark = newMark();
  const windows = process.platform === 'win32' && !/bash/i.test(shell);
  const child = spawn(shell, windows ? ['-NoProfile', '-Command', command] : ['-c', command], {
    cwd,
    env: programEnvironment(mark),
    stdio: ['ignore', 'pipe', 'pipe'],
    // A group of its own, so that all of it can be stopped together.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  const output = collectOutput(child, onOutput);
  let late = false;
  const stop = () => void stopProgram(mark, child.pid);
  const timer = setTimeout(() => {
    late = true;
    stop();
  }, limitMs);
  signal.addEventListener('abort', stop, { once: true });
  try {
    const exit = await new Promise<number>((resolve, reject) => {
      child.on('error', reject);
      child.on('close', (code) => resolve(code ?? 1));
      child.on('exit', (code) => setTimeout(() => resolve(code ?? 1), DRAIN_MS));
    });
    signal.throwIfAborted();
    return { ...output(), exit, late };
  } finally {
    clearTimeout(timer);
    signal.removeEventListener('abort', stop);
    rememberGroup(child.pid);
  }
}

/** Keeps beginning and end of a long output, where the cause and the result stand. */
function collectOutput(child: ChildProcess, changed: (text: string) => void) {
  let [head, tail, left] = ['', '', 0];
  const half = MAX_OUTPUT / 2;
  const whole = () => ({
    output: left > 0 ? `${head}\n(${left} characters left out)\n${tail}` : head + tail,
    isCut: left > 0,
  });
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding('utf8');
    stream?.on('data', (piece: string) => {
      const room = Math.max(0, half - head.length);
      head += piece.slice(0, room);
      tail += piece.slice(room);
      if (tail.length > 2 * half) {
        left += tail.length - half;
        tail = tail.slice(-half);
      }
      changed(head + tail);
    });
  }
  return whole;
}
