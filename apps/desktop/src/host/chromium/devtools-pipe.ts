import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import type { DevToolsSession, Unsubscribe } from '../application-host';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Parameters<M extends keyof Commands> = Commands[M]['paramsType'];

interface OpenCall {
  method: string;
  session: string | undefined;
  resolve(result: never): void;
  reject(error: Error): void;
}
interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** One attachment to a page, or to the browser itself. */
export interface Session {
  readonly id: string | undefined;
  send<M extends keyof Commands>(method: M, ...params: Parameters<M>): Promise<Commands[M]['returnType']>;
  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): Unsubscribe;
  /** Everything that comes, for those who pass it on. */
  onEvent(listener: (event: { method: string; params: unknown }) => void): Unsubscribe;
}

/** The session for those who don't know Chromium's types. */
export function untyped(session: Session): DevToolsSession {
  return { onEvent: session.onEvent, send: session.send as DevToolsSession['send'] };
}

/** DevTools messages over two pipes: JSON, each message ended by a zero byte. */
export class DevToolsPipe {
  readonly browser: Session;
  /** Nothing is answered any more. The browser's process may take a moment longer to go. */
  readonly ended: Promise<void>;
  #tellEnd: () => void = () => {};
  readonly #input: Writable;
  readonly #open = new Map<number, OpenCall>();
  readonly #listeners = new Map<string, Set<(params: never) => void>>();
  readonly #crashed = new Set<string | undefined>();
  #lastId = 0;
  #ended = false;

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    this.ended = new Promise((resolve) => {
      this.#tellEnd = resolve;
    });
    this.browser = this.session(undefined);
    let parts: Buffer[] = [];
    output.on('data', (chunk: Buffer) => {
      let from = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
        parts.push(chunk.subarray(from, end));
        from = end + 1;
        const text = parts.length === 1 ? parts[0]?.toString() : Buffer.concat(parts).toString();
        parts = [];
        if (text) this.#take(JSON.parse(text));
      }
      if (from < chunk.length) parts.push(chunk.subarray(from));
    });
    output.on('close', () => this.#end());
    // The browser may be gone before our last words; its end is reported by the process.
    input.on('error', () => this.#end());
    output.on('error', () => this.#end());
  }

  session(id: string | undefined): Session {
    return {
      id,
      send: (method, ...params) => this.#send(id, method, params[0]),
      on: (event, listener) => this.#listen(`${id ?? ''} ${event}`, listener),
      onEvent: (listener) => this.#listen(`${id ?? ''} *`, listener),
    };
  }

  /** Asks Chromium to end: it does when nobody holds the other end, and writes its storage first. */
  close(): void {
    this.#input.end();
  }

  #send<R>(session: string | undefined, method: string, params: unknown): Promise<R> {
    return new Promise<R>((resolve, reject) => {
      if (this.#ended) return reject(new Error(`${method}: the browser has ended`));
      // Only a new document brings a crashed page back; all else would wait for ever.
      const revives = method === 'Page.reload' || method === 'Page.navigate';
      if (this.#crashed.has(session) && !revives) return reject(new Error(`${method}: the page has crashed`));
      const id = ++this.#lastId;
      this.#open.set(id, { method, session, resolve, reject });
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId: session })}\0`);
    });
  }

  #listen(key: string, listener: (params: never) => void): Unsubscribe {
    const known = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, known.add(listener));
    return () => void known.delete(listener);
  }

  #take(message: Message): void {
    const call = message.id === undefined ? undefined : this.#open.get(message.id);
    if (message.id !== undefined) this.#open.delete(message.id);
    if (call) {
      if (message.error) call.reject(new Error(`${call.method}: ${message.error.message}`));
      else call.resolve(message.result as never);
    } else if (message.method) {
      this.#event(message.sessionId, message.method, message.params);
    }
  }

  #event(session: string | undefined, method: string, params: unknown): void {
    // No command is answered any more once its page has crashed or gone.
    if (method === 'Inspector.targetCrashed') {
      this.#crashed.add(session);
      this.#reject(session, 'the page has crashed');
    }
    if (method === 'Inspector.targetReloadedAfterCrash') this.#crashed.delete(session);
    if (method === 'Target.detachedFromTarget') this.#reject(detached(params), 'the page has gone');
    const heard = (event: string) => Array.from(this.#listeners.get(`${session ?? ''} ${event}`) ?? []);
    for (const listener of heard(method)) listener(params as never);
    for (const listener of heard('*')) listener({ method, params } as never);
    if (method === 'Target.detachedFromTarget') this.#forget(detached(params));
  }

  /** Nothing comes from a session that has ended. */
  #forget(session: string | undefined): void {
    for (const key of this.#listeners.keys()) if (session && key.startsWith(`${session} `)) this.#listeners.delete(key);
  }

  #reject(session: string | undefined, why: string): void {
    for (const [id, call] of this.#open) {
      if (call.session !== session) continue;
      this.#open.delete(id);
      call.reject(new Error(`${call.method}: ${why}`));
    }
  }

  #end(): void {
    if (this.#ended) return;
    this.#ended = true;
    this.#tellEnd();
    for (const call of this.#open.values()) call.reject(new Error(`${call.method}: the browser has ended`));
    this.#open.clear();
  }
}

function detached(params: unknown): string | undefined {
  const { sessionId } = params as Events['Target.detachedFromTarget'][0];
  return sessionId;
}
