import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ModelScript } from '@varnok/code-cli/agent/scripted-model';
import { createLineReader } from '@varnok/common/line-reader';
import type { CodeEvent } from '@varnok/desktop/shared/code-protocol';
import type { SendReply } from '@varnok/desktop/shared/code-records';
import { applyViewPart, type CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { PATIENCE_MS } from './application';

const program = fileURLToPath(new URL('../../dist/programs/code.js', import.meta.url));

export interface HostOptions {
  /** The Code home of an earlier run. */
  home?: string;
  /** What the model says; without it the built-in guide answers. */
  script?: ModelScript;
  env?: Readonly<Record<string, string>>;
}

/** The Code host as the desktop runs it: one JSON object a line, both ways. */
export interface CodeHostProcess {
  home: string;
  process: ChildProcess;
  events: CodeEvent[];
  /** Fails with the host's sentence. */
  call: <T = unknown>(method: string, params?: Record<string, unknown>) => Promise<T>;
  /** Writes text as it is. */
  write: (text: string) => void;
  /** Sends a message and answers the session's id. */
  send: (directory: string, text: string, more?: Record<string, unknown>) => Promise<string>;
  /** The latest state of a session; null stands for its folder's draft. */
  view: (session: string | null) => CodeViewEvent | undefined;
  /** Waits for a state of a session. */
  until: (session: string | null, test: (state: CodeViewEvent) => boolean) => Promise<CodeViewEvent>;
  /** Waits until the session has worked and rests. */
  rest: (session: string) => Promise<CodeViewEvent>;
  /** Ends the input and completes with the exit code. */
  end: () => Promise<number | null>;
  /** What it wrote to its error output. */
  errors: () => string;
}

let counter = 0;
export const messageId = () => `msg_${(++counter).toString(16).padStart(32, '0')}`;
export const AUTO = { kind: 'auto', profile: 'balanced' };
/** Permissions with which nobody is asked. */
export const YOLO = { mode: 'yolo', custom: { edit: 'ask', shell: 'ask', external_directory: 'ask' } };

export async function startCodeHost({ home, script, env }: HostOptions = {}): Promise<CodeHostProcess> {
  const folder = home ?? (await mkdtemp(join(tmpdir(), 'varnok-code-')));
  const file = `${folder}.script.json`;
  if (script) await writeFile(file, JSON.stringify(script));
  const child = spawn(process.execPath, [program, 'desktop-host'], {
    env: {
      ...process.env,
      VARNOK_CODE_HOME: folder,
      VARNOK_MODEL_URL: '',
      ...(script ? { VARNOK_MODEL_SCRIPT: file } : {}),
      ...env,
    },
  });
  let errors = '';
  let ended = false;
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    errors += text;
  });
  const events: CodeEvent[] = [];
  const views = new Map<string | null, CodeViewEvent>();
  const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Set<() => void>();
  child.stdout.on(
    'data',
    createLineReader((line) => {
      const message = JSON.parse(line);
      if (message.event) {
        events.push(message);
        const data: CodeViewEvent = message.data;
        if (message.event === 'view') views.set(data.view.session?.id ?? null, data);
        if (message.event === 'view.part') {
          const id = data.view.session?.id ?? null;
          views.set(id, applyViewPart(views.get(id), data));
        }
      } else {
        const call = calls.get(message.id);
        calls.delete(message.id);
        if ('error' in message) call?.reject(new Error(message.error));
        else call?.resolve(message.result);
      }
      for (const listener of listeners) listener();
    }),
  );
  // A line written just after a kill; its call fails with the exit.
  child.stdin.on('error', () => {});
  child.on('exit', () => {
    for (const { reject } of calls.values()) reject(new Error(`The host has ended. ${errors}`));
    ended = true;
    for (const listener of listeners) listener();
  });

  const waitFor = <T>(look: () => T | undefined) =>
    new Promise<T>((resolve, reject) => {
      const timer = setTimeout(() => {
        listeners.delete(check);
        reject(
          new Error(`Waited in vain. ${errors}\n${JSON.stringify([...views.values()].at(-1), null, 1).slice(0, 6000)}`),
        );
      }, PATIENCE_MS);
      const check = () => {
        const found = look();
        if (found === undefined && !ended) return;
        clearTimeout(timer);
        listeners.delete(check);
        if (found === undefined) reject(new Error(`The host has ended. ${errors}`));
        else resolve(found);
      };
      listeners.add(check);
      check();
    });

  let next = 0;
  const host: CodeHostProcess = {
    home: folder,
    process: child,
    events,
    errors: () => errors,
    write: (text) => void child.stdin.write(text),
    call: <T>(method: string, params = {}) =>
      new Promise<T>((resolve, reject) => {
        const id = ++next;
        if (ended) return reject(new Error(`The host has ended. ${errors}`));
        calls.set(id, { resolve: (value) => resolve(value as T), reject });
        child.stdin.write(`${JSON.stringify({ id, method, params })}\n`);
      }),
    async send(directory, text, more) {
      const params = {
        directory,
        session: null,
        id: messageId(),
        choice: AUTO,
        text,
        images: [],
        files: [],
        skills: [],
      };
      const { session } = await host.call<SendReply>('session.send', { ...params, ...more });
      if (!session) throw new Error('The message reached no session');
      return session;
    },
    view: (session) => views.get(session),
    until: (session, test) =>
      waitFor(() => {
        const state = views.get(session);
        return state && test(state) ? state : undefined;
      }),
    rest: (session) => host.until(session, ({ working, view }) => !working && view.messages[0]?.type === 'idle'),
    async end() {
      if (child.exitCode === null && child.signalCode === null) {
        child.stdin.end();
        await once(child, 'exit');
      }
      return child.exitCode;
    },
  };
  await waitFor(() => events.find(({ event }) => event === 'ready'));
  return host;
}

/** Ends a host and removes everything it kept. */
export async function removeCodeHost(host: CodeHostProcess): Promise<void> {
  await host.end();
  await rm(host.home, { recursive: true, force: true, maxRetries: 5 });
  await rm(`${host.home}.script.json`, { force: true });
}
