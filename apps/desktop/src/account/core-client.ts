/*
 * Pairs JSON-RPC requests to a child process with the answers it writes back. `call` takes an id
 * from the pending calls and sends the request under it; `#answer` settles the call with that id,
 * in whatever order answers arrive. When the process ends, all open calls fail together.
 */
import { join, resolve } from 'node:path';
import type { Application } from '../host/application-host';
import { type JsonLinesProcess, startJsonLines } from '../json-lines-process';
import { createPendingCalls } from '../pending-calls';
import { isRecord } from '../shared/values';

/** Client of the core executable, which keeps the user's account. It is started once and never again. */
export class CoreClient {
  readonly #calls = createPendingCalls();
  readonly #process: JsonLinesProcess;

  constructor(executable: string) {
    this.#process = startJsonLines({
      command: executable,
      args: [],
      onMessage: (message) => this.#answer(message),
      // An exit without a failure still has to reject the open calls, hence the error made here.
      onEnd: (failure) => this.#calls.fail(failure ?? new Error('varnok-core exited')),
    });
  }

  call(method: string, params: Record<string, unknown> = {}): Promise<unknown> {
    return this.#calls.call((id) => this.#process.send({ jsonrpc: '2.0', id, method, params }));
  }

  /** Ends the executable's input; completes when it has exited. */
  close(): Promise<void> {
    return this.#process.close();
  }

  #answer(message: unknown): void {
    if (!isRecord(message)) return;
    const { id, result, error } = message;
    // An error goes first; without one the call succeeds, even if `result` is absent.
    if (error) this.#calls.reject(id, isRecord(error) ? error.message : error);
    else this.#calls.resolve(id, result);
  }
}

/** Where the core executable lies. */
export function coreExecutable(
  app: Pick<Application, 'packaged' | 'folder' | 'resources'>,
  platform: NodeJS.Platform = process.platform,
): string {
  const name = platform === 'win32' ? 'varnok-core.exe' : 'varnok-core';
  if (app.packaged) return join(app.resources, 'bin', name);
  // From `/src/dist` this leads to `/src/crates/varnok-core/target/release`.
  return resolve(app.folder, '../crates/varnok-core/target/release', name);
}
