import { join } from 'node:path';
import { withoutKey } from '@varnok/common/model-errors';
import type { Application } from '../host/application-host';
import { type JsonLinesProcess, startJsonLines } from '../json-lines-process';
import { createPendingCalls } from '../pending-calls';
import type { CodeEventName } from '../shared/code-protocol';
import { isRecord } from '../shared/values';
import { developmentRelease } from './development-release';

export interface CodeHostCommand {
  command: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
}

/** How this build starts the Code host; fails when a development build finds no Code release. */
export function codeHostCommand(app: Pick<Application, 'packaged' | 'folder' | 'resources'>): CodeHostCommand {
  if (app.packaged) {
    const name = process.platform === 'win32' ? 'varnok.exe' : 'varnok';
    return { command: join(app.resources, 'code/bin', name), args: ['desktop-host'], env: process.env };
  }
  return {
    command: process.execPath,
    args: [join(app.folder, 'programs/code.js'), 'desktop-host'],
    env: { ...process.env, VARNOK_CODE_RELEASE: developmentRelease(app.folder) },
  };
}

/** How much of the host's last words is kept, in characters. */
const KEPT_ERROR_TEXT = 4000;
const CLOSE_LIMIT_MS = 5000;

/** Client of one Code host process, which starts with it. After the process has ended every call fails. */
export class CodeHost {
  readonly #calls = createPendingCalls();
  readonly #process: JsonLinesProcess;
  readonly #onEvent: (name: CodeEventName, data: unknown) => void;
  readonly #ready: Promise<void>;
  #tellReady = () => {};
  #isReady = false;
  #errorText = '';
  /** Of a line that is still being written. */
  #begunLine = '';

  constructor(
    start: CodeHostCommand,
    onEvent: (name: CodeEventName, data: unknown) => void,
    onExit: (wasReady: boolean) => void,
    isBehind?: () => boolean,
  ) {
    this.#onEvent = onEvent;
    // The end of the process settles it too; the calls fail by themselves then.
    this.#ready = new Promise((resolve) => {
      this.#tellReady = resolve;
    });
    this.#process = startJsonLines({
      ...start,
      isBehind,
      onMessage: (message) => this.#read(message),
      onErrorText: (text) => {
        this.#errorText = (this.#errorText + text).slice(-KEPT_ERROR_TEXT);
        const lines = (this.#begunLine + text).split('\n');
        this.#begunLine = lines.pop() ?? '';
        if (lines.length > 0) console.error(withoutSecrets(lines.join('\n'), start.env));
      },
      onEnd: (failure) => {
        if (this.#begunLine) console.error(withoutSecrets(this.#begunLine, start.env));
        this.#calls.fail(failure ?? new Error(lastLine(this.#errorText) || 'Varnok Code stopped'));
        const wasReady = this.#isReady;
        this.#tellReady();
        onExit(wasReady);
      },
    });
  }

  async call(method: string, params: Record<string, unknown> = {}): Promise<unknown> {
    await this.#ready;
    return this.#calls.call((id) => this.#process.send({ id, method, params }));
  }

  /** Ends the host's input; kills a host that does not follow. */
  close(): Promise<void> {
    return this.#process.close(CLOSE_LIMIT_MS);
  }

  #read(message: unknown): void {
    if (!isRecord(message)) return;
    if (message.event === 'ready') {
      this.#isReady = true;
      this.#tellReady();
    } else if (typeof message.event === 'string') {
      this.#onEvent(message.event as CodeEventName, message.data);
    } else if ('error' in message) {
      this.#calls.reject(message.id, message.error);
    } else {
      this.#calls.resolve(message.id, message.result);
    }
  }
}

/** People pass on what the application has written there. */
function withoutSecrets(text: string, variables: NodeJS.ProcessEnv): string {
  const secrets = Object.entries(variables).flatMap(([name, value = '']) =>
    // "TOKENIZERS=false" is none.
    /key|token|secret|passw/i.test(name) && value.length >= 8 ? [value] : [],
  );
  return secrets
    .reduce(withoutKey, text)
    .replace(/(:\/\/)[^\s/@]+@/g, '$1')
    .replace(/(https?:\/\/[^\s?'"]+\?)[^\s'")]+/g, '$1…')
    .replace(/\b(Bearer|Basic) [\w.~+/=-]{12,}/gi, '$1 …');
}

const lastLine = (text: string) => text.trim().split('\n').at(-1)?.trim();
