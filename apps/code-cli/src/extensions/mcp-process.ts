import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode } from '@varnok/common/error-code';
import { readRecord } from '@varnok/common/json-record';
import { createLineReader, TOO_LONG } from '@varnok/common/line-reader';
import { newMark, programEnvironment, stopProgram, tellToEnd, unpacking } from '../tools/started-programs';
import { answerServer, McpError, type McpListener, type McpTransport, readResponse } from './mcp-client';

export interface ServerProgram {
  command: readonly string[];
  cwd: string;
  env: Readonly<Record<string, string>>;
}

/** The first start of many programs downloads them. */
export const DOWNLOAD_MS = 10 * 60_000;
/** How much of a program's last words is kept, in characters. */
const MAX_ERRORS = 8000;

/** What a program's last words say went wrong: the first line that names an error, else the last one. */
export function causeOf(errors: string): string | undefined {
  const lines = errors.trim().split('\n');
  const named = lines.flatMap((line) => {
    const thrown = /^(?:Uncaught )?[\w.]*(?:Error|Exception)(?: \[\w+\])?: (.+)/.exec(line.trim());
    // Package managers begin with codes and end with the place of their log.
    const told = /^(?:npm )?(?:err!|(?:error|fatal|panic)\b):?\s+(?!(?:code|syscall|path|errno) )(.+)/i.exec(
      line.trim(),
    );
    return thrown?.[1] ?? told?.[1] ?? [];
  });
  return named[0] ?? lines.at(-1);
}

/** An MCP server that runs as a program of ours: one JSON object a line, both ways. */
export function startServerProgram({ command, cwd, env }: ServerProgram, listener: McpListener): McpTransport {
  const [program = '', ...args] = command;
  const mark = newMark(Date.now() + DOWNLOAD_MS);
  unpacking.add(mark);
  const child = spawn(program, args, {
    cwd,
    env: { ...programEnvironment(mark), ...env },
    stdio: ['pipe', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: unknown) => void }>();
  let counter = 0;
  let errors = '';
  let ended: McpError | undefined;

  const end = (error: McpError) => {
    if (ended) return;
    ended = error;
    for (const { reject } of calls.values()) reject(error);
    calls.clear();
    listener.ended();
  };
  const send = (message: object) => {
    if (ended) throw ended;
    child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  };
  const read = (line: string) => {
    const message = readRecord(line);
    if (!message) return;
    unpacking.delete(mark);
    if (typeof message.method === 'string') {
      if (message.id !== undefined) {
        // One that is being stopped may still ask, and nobody waits for the answer.
        if (!ended) send(answerServer(message));
      } else if (message.method === 'notifications/tools/list_changed') listener.toolsChanged();
      return;
    }
    const call = typeof message.id === 'number' ? calls.get(message.id) : undefined;
    try {
      call?.resolve(readResponse(message));
    } catch (error) {
      call?.reject(error);
    }
  };

  const tooLong = () => {
    end(new McpError(TOO_LONG));
    void stopProgram(mark, child.pid);
  };
  child.stdout.on('data', createLineReader(read, tooLong));
  child.stderr.setEncoding('utf8').on('data', (piece: string) => {
    errors = (errors + piece).slice(-MAX_ERRORS);
  });
  // A program that ended reads no more; its end says why.
  child.stdin.on('error', () => {});
  child.on('error', (error) => {
    const missing = errorCode(error) === 'ENOENT';
    end(new McpError(missing ? `The program “${program}” was not found.` : `It can’t be started: ${error.message}`));
  });
  child.on('close', (code) => {
    unpacking.delete(mark);
    const said = causeOf(errors)?.replace(/\w$/, '$&.');
    end(new McpError(`The program has ended${said ? `: ${said}` : code ? ` with code ${code}.` : '.'}`));
  });

  return {
    async request(method, params, signal) {
      signal.throwIfAborted();
      const id = ++counter;
      const cancel = () => {
        if (!ended) send({ method: 'notifications/cancelled', params: { requestId: id } });
        calls.get(id)?.reject(signal.reason);
      };
      try {
        return await new Promise((resolve, reject) => {
          calls.set(id, { resolve, reject });
          signal.addEventListener('abort', cancel, { once: true });
          send({ id, method, params });
        });
      } finally {
        calls.delete(id);
        signal.removeEventListener('abort', cancel);
      }
    },
    async notify(method, params) {
      send({ method, params });
    },
    async close() {
      end(new McpError('The connection was closed.'));
      child.stdin.end();
      if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
      if (unpacking.has(mark)) {
        tellToEnd(child.pid);
        await Promise.race([once(child, 'exit'), wait(DOWNLOAD_MS, undefined, { ref: false })]);
      }
      await stopProgram(mark, child.pid);
    },
  };
}
