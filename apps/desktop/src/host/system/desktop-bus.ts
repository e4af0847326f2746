import { connect, type Socket } from 'node:net';
import { readValues, writeValues } from './bus-format';

export interface BusCall {
  service: string;
  path: string;
  interface: string;
  member: string;
  signature: string;
  values: readonly unknown[];
}
export interface BusSignal {
  interface: string;
  member: string;
  values: unknown[];
}
/** The message bus through which the desktop's own services are reached. */
export interface DesktopBus {
  /** Rejects when there is no bus or no such service. */
  call(call: BusCall): Promise<unknown[]>;
  /** Signals of one interface, from the next call on. */
  onSignal(name: string, listener: (signal: BusSignal) => void): void;
}

const BUS = { service: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' };
const CALL = 1;
const ANSWER = 2;
const FAILURE = 3;
const SIGNAL = 4;
/** Codes of the header's fields. */
const FIELD = { path: 1, interface: 2, member: 3, errorName: 4, answers: 5, service: 6, signature: 8 };
const FIXED_LENGTH = 16;
/** Answers to a question nobody sees would come much later. */
const ANSWER_MS = 10_000;

interface Waiting {
  resolve: (values: unknown[]) => void;
  reject: (error: Error) => void;
}

/** Connects with the first call and stays connected; a lost connection is made anew by the next call. */
export function desktopBus(address = sessionAddress()): DesktopBus {
  const listeners = new Map<string, (signal: BusSignal) => void>();
  const waiting = new Map<number, Waiting>();
  let connection: Promise<Socket> | undefined;
  let serial = 0;

  function send(socket: Socket, call: BusCall): Promise<unknown[]> {
    return new Promise((resolve, reject) => {
      const id = ++serial;
      const timer = setTimeout(() => waiting.get(id)?.reject(new Error(`${call.service} does not answer`)), ANSWER_MS);
      const settle = () => {
        clearTimeout(timer);
        waiting.delete(id);
      };
      waiting.set(id, {
        resolve: (values) => (settle(), resolve(values)),
        reject: (error) => (settle(), reject(error)),
      });
      socket.write(message(id, call));
    });
  }

  function take(kind: number, fields: Map<number, unknown>, values: unknown[]): void {
    const open = waiting.get(Number(fields.get(FIELD.answers)));
    if (kind === ANSWER) open?.resolve(values);
    if (kind === FAILURE) open?.reject(new Error(String(values[0] ?? fields.get(FIELD.errorName))));
    if (kind !== SIGNAL) return;
    const name = String(fields.get(FIELD.interface));
    listeners.get(name)?.({ interface: name, member: String(fields.get(FIELD.member)), values });
  }

  async function open(): Promise<Socket> {
    const socket = await authenticate(address);
    socket.on('close', () => {
      connection = undefined;
      for (const { reject } of waiting.values()) reject(new Error('The desktop has closed the connection'));
    });
    readMessages(socket, take);
    // Nothing here keeps the application alive.
    socket.unref();
    await send(socket, { ...BUS, member: 'Hello', signature: '', values: [] });
    for (const name of listeners.keys()) {
      const match = `type='signal',interface='${name}'`;
      await send(socket, { ...BUS, member: 'AddMatch', signature: 's', values: [match] });
    }
    return socket;
  }

  return {
    async call(call) {
      connection ??= open();
      const socket = await connection.catch((error: unknown) => {
        connection = undefined;
        throw error;
      });
      return await send(socket, call);
    },
    onSignal: (name, listener) => void listeners.set(name, listener),
  };
}

/** "unix:path=…" or "unix:abstract=…" with more after commas; the first of several. */
function sessionAddress(): string {
  const [first = ''] = (process.env.DBUS_SESSION_BUS_ADDRESS ?? '').split(';');
  const [, kind, name] = /^unix:(?:.*,)?(path|abstract)=([^,]+)/.exec(first) ?? [];
  if (!name) return `/run/user/${process.getuid?.()}/bus`;
  return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(name);
}

function authenticate(address: string): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const user = Buffer.from(String(process.getuid?.())).toString('hex');
    const socket = connect(address, () => socket.write(`\0AUTH EXTERNAL ${user}\r\n`));
    socket.on('error', reject);
    // A bus that ends meanwhile hangs up without a word.
    socket.on('close', () => reject(new Error('The desktop has closed the connection')));
    socket.once('data', (answer) => {
      if (!answer.toString().startsWith('OK')) return socket.destroy(new Error('The desktop refuses the connection'));
      socket.write('BEGIN\r\n');
      resolve(socket);
    });
  });
}

function message(id: number, call: BusCall): Buffer {
  const body = writeValues(call.signature, call.values);
  const text = (code: number, signature: string, value: string) => [code, { signature, value }];
  const fields = [
    text(FIELD.path, 'o', call.path),
    text(FIELD.interface, 's', call.interface),
    text(FIELD.member, 's', call.member),
    text(FIELD.service, 's', call.service),
    ...(call.signature ? [text(FIELD.signature, 'g', call.signature)] : []),
  ];
  const order = 'l'.charCodeAt(0);
  const head = writeValues('yyyyuua(yv)', [order, CALL, 0, 1, body.length, id, fields]);
  return Buffer.concat([head, Buffer.alloc((8 - (head.length % 8)) % 8), body]);
}

function readMessages(
  socket: Socket,
  take: (kind: number, fields: Map<number, unknown>, values: unknown[]) => void,
): void {
  let bytes = Buffer.alloc(0);
  socket.on('data', (part: Buffer) => {
    bytes = Buffer.concat([bytes, part]);
    while (bytes.length >= FIXED_LENGTH) {
      const fieldsEnd = FIXED_LENGTH + bytes.readUInt32LE(12);
      const bodyStart = Math.ceil(fieldsEnd / 8) * 8;
      const end = bodyStart + bytes.readUInt32LE(4);
      if (bytes.length < end) return;
      const [, kind, , , , , list] = readValues('yyyyuua(yv)', bytes);
      const fields = new Map(list as [number, unknown][]);
      const body = Buffer.from(bytes.subarray(bodyStart, end));
      bytes = bytes.subarray(end);
      take(Number(kind), fields, readBody(body, fields.get(FIELD.signature)));
    }
  });
}

/** Any program may write to us; values of types that nobody here expects are not read. */
function readBody(body: Buffer, signature: unknown): unknown[] {
  try {
    return typeof signature === 'string' ? readValues(signature, body) : [];
  } catch {
    return [];
  }
}
