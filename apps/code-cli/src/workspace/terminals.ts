import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { IPty } from '@lydell/node-pty';
import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import * as v from 'valibot';
import { type CodeHost, perHost } from '../host/code-host';
import { mustBeFolder } from '../host/folders';
import { directory, type MethodGroup, method } from '../host/method';
import { newMark, programEnvironment, rememberGroup, stopProgram } from '../tools/started-programs';

/** The page listens only once it knows the terminal; until then its first words wait, but not for ever. */
const HOLD_MS = 1500;
/** Output of this time goes out together. */
const GATHER_MS = 8;
/** A program that writes faster than the page can read has to wait. */
const MAX_GATHERED = 256 * 1024;
const MAX_WAITING_BYTES = 1024 * 1024;

interface Terminal {
  directory: string;
  pty: IPty;
  mark: string;
  output: Buffer[];
  size: number;
  held: boolean;
  paused: boolean;
  ended: boolean;
  timer?: NodeJS.Timeout;
}

interface Terminals {
  open(directory: string, cols: number, rows: number): Promise<string>;
  write(id: string, data: string): void;
  resize(id: string, cols: number, rows: number): void;
  /** Ends the terminal with all that was started in it; nobody has to wait for that. */
  close(id: string): void;
  closeAll(directory: string): void;
}

function createTerminals(host: CodeHost): Terminals {
  const terminals = new Map<string, Terminal>();

  const flush = (id: string, terminal: Terminal) => {
    terminal.timer = undefined;
    if (terminal.held) return;
    if (host.waitingBytes() > MAX_WAITING_BYTES) return flushLater(id, terminal);
    const { output, ended } = terminal;
    terminal.output = [];
    terminal.size = 0;
    if (output.length > 0) host.emit('terminal.data', { id, data: Buffer.concat(output).toString('base64') });
    if (ended) {
      terminals.delete(id);
      host.emit('terminal.exit', { id });
    } else if (terminal.paused) {
      terminal.paused = false;
      terminal.pty.resume();
    }
  };
  const flushLater = (id: string, terminal: Terminal) => {
    terminal.timer ??= setTimeout(() => flush(id, terminal), GATHER_MS);
  };
  const release = (id: string, terminal: Terminal) => {
    if (!terminal.held) return;
    terminal.held = false;
    flushLater(id, terminal);
  };
  /** A terminal that has ended takes nothing more; its last words may still be on their way. */
  const running = (id: string) => {
    const terminal = terminals.get(id);
    if (terminal) release(id, terminal);
    return terminal?.ended ? undefined : terminal;
  };

  const close = async (id: string) => {
    const terminal = terminals.get(id);
    if (!terminal) return;
    terminals.delete(id);
    clearTimeout(terminal.timer);
    if (terminal.ended) return;
    // What a shell hears when its window closes; it ignores gentler requests.
    terminal.pty.kill();
    await stopProgram(terminal.mark, terminal.pty.pid);
  };
  host.atEnd(async () => {
    await Promise.all([...terminals.keys()].map(close));
  });

  return {
    async open(directory, cols, rows) {
      await mustBeFolder(directory);
      const shell = await host.settings.shell();
      const { spawn } = await import('@lydell/node-pty').catch((error: unknown) => {
        throw new Error('Terminals don’t work on this system. Use another terminal program.', { cause: error });
      });
      const id = `term_${randomUUID()}`;
      const mark = newMark();
      const env = terminalEnvironment(programEnvironment(mark));
      // Without an encoding it gives bytes, which may end in the middle of a character.
      const options = { name: 'xterm-256color', cols, rows, cwd: directory, env, encoding: null };
      const pty = spawn(shell, loginArguments(shell), options);
      const terminal: Terminal = { directory, pty, mark, output: [], size: 0, held: true, paused: false, ended: false };
      terminals.set(id, terminal);
      pty.onData((data: string | Buffer) => {
        if (!terminals.has(id)) return;
        const bytes = Buffer.from(data);
        terminal.output.push(bytes);
        terminal.size += bytes.length;
        if (terminal.size > MAX_GATHERED && !terminal.paused) {
          terminal.paused = true;
          pty.pause();
        }
        flushLater(id, terminal);
      });
      pty.onExit(() => {
        terminal.ended = true;
        rememberGroup(pty.pid);
        if (terminals.has(id)) flushLater(id, terminal);
      });
      setTimeout(() => release(id, terminal), HOLD_MS).unref();
      return id;
    },
    write: (id, data) => running(id)?.pty.write(data),
    resize: (id, cols, rows) => running(id)?.pty.resize(cols, rows),
    close: (id) => void close(id),
    closeAll(directory) {
      for (const [id, terminal] of terminals) if (terminal.directory === directory) void close(id);
    },
  };
}

function loginArguments(shell: string): string[] {
  if (process.platform !== 'win32') return ['-l'];
  return /^(ba|z)?sh\.exe$/i.test(basename(shell)) ? ['--login', '-i'] : [];
}

/** What tells programs about the terminal the desktop was started in, if it was one. */
const OUTER_TERMINAL = new Set(['COLUMNS', 'LINES', 'TMUX', 'TMUX_PANE', 'STY', 'WINDOWID', 'TERMCAP']);

/** Colours and UTF-8, also when the desktop was started from a place that names no language. */
function terminalEnvironment(outer: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const env = Object.fromEntries(Object.entries(outer).filter(([name]) => !OUTER_TERMINAL.has(name)));
  const named = env.LC_ALL || env.LC_CTYPE || env.LANG || process.platform === 'win32';
  const language = process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8';
  return { ...env, ...(named ? {} : { LANG: language }), COLORTERM: 'truecolor', TERM_PROGRAM: 'Varnok' };
}

const terminals = perHost(createTerminals);

/** To be called when a session was deleted. With its last one, nothing leads to a folder of its own and its terminals. */
export function endTerminals(host: CodeHost, { directory, project, standalone }: ConversationEntry): void {
  const isReachable = !(project || standalone) || host.sessions.summaries().some((row) => row.directory === directory);
  if (!isReachable) terminals(host).closeAll(directory);
}

const id = v.string();
const size = v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(10_000));

export const terminalMethods = {
  'terminal.open': method(v.object({ directory, cols: size, rows: size }), async (params, host) => ({
    id: await terminals(host).open(params.directory, params.cols, params.rows),
  })),
  'terminal.write': method(v.object({ id, data: v.string() }), (params, host) =>
    terminals(host).write(params.id, params.data),
  ),
  'terminal.resize': method(v.object({ id, cols: size, rows: size }), (params, host) =>
    terminals(host).resize(params.id, params.cols, params.rows),
  ),
  'terminal.close': method(v.object({ id }), (params, host) => terminals(host).close(params.id)),
} satisfies MethodGroup;
