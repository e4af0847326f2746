/*
 * What travels between page and shell. Each WebSocket message begins with a number: 0
 * before the JSON text of a message, otherwise the message to which the bytes belong that
 * follow. Messages keep their order; only one with large buffers lets others pass until
 * the last of its bytes is there, so that a large file holds up neither side.
 */

/** A request and its answer or failure share an id; events have none. */
export type Kind = 'request' | 'answer' | 'failure' | 'event';
export interface BridgeMessage {
  kind: Kind;
  id: number;
  channel: string;
  value: unknown;
}

/** Something that JSON has no word for, its place in the value, and its bytes where it has any. */
type Odd = [path: (string | number)[], type: string, bytes?: number];
type Head = [kind: Kind, id: number, channel: string, value: unknown, odd?: Odd[], stream?: number, size?: number];

const PIECE = 256 * 1024;
const NUMBER_LENGTH = 4;
/** More than this waits in us, not in the connection, where all later messages would wait behind it. */
const MOST_WAITING = 1024 * 1024;
const WAIT_MS = 1;

interface View {
  new (buffer: ArrayBuffer, from: number, length: number): ArrayBufferView;
  readonly BYTES_PER_ELEMENT: number;
}
const VIEWS: Readonly<Record<string, View>> = {
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
};

/** Both ends have one: the page's own and that of the server. */
export interface Connection {
  readonly readyState: number;
  readonly bufferedAmount: number;
  send(data: Uint8Array<ArrayBuffer>): void;
}
const CONNECTED = 1;
let lastStream = 0;

/** Sends a message. Its buffers must stay as they are until they have gone. */
export function send(connection: Connection, { kind, id, channel, value }: BridgeMessage): void {
  const odd: Odd[] = [];
  const buffers: Uint8Array[] = [];
  const plain = withoutOdd(value, [], odd, buffers);
  const size = buffers.reduce((sum, buffer) => sum + buffer.length, 0);
  const stream = size > 0 ? ++lastStream : 0;
  const head: Head = odd.length > 0 ? [kind, id, channel, plain, odd, stream, size] : [kind, id, channel, plain];
  connection.send(numbered(0, new TextEncoder().encode(JSON.stringify(head))));
  if (size > 0) sendPieces(connection, stream, piecesOf(buffers));
}

function* piecesOf(buffers: readonly Uint8Array[]): Generator<Uint8Array> {
  for (const buffer of buffers) {
    for (let from = 0; from < buffer.length; from += PIECE) yield buffer.subarray(from, from + PIECE);
  }
}

function sendPieces(connection: Connection, stream: number, pieces: Generator<Uint8Array>): void {
  while (connection.bufferedAmount <= MOST_WAITING) {
    const { value, done } = pieces.next();
    if (done || connection.readyState !== CONNECTED) return;
    connection.send(numbered(stream, value));
  }
  setTimeout(() => sendPieces(connection, stream, pieces), WAIT_MS);
}

function numbered(number: number, bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const result = new Uint8Array(NUMBER_LENGTH + bytes.length);
  new DataView(result.buffer).setUint32(0, number);
  result.set(bytes, NUMBER_LENGTH);
  return result;
}

/** Takes what the connection brings; answers the message that is complete with it. */
export function receiver(): (data: Uint8Array) => BridgeMessage | undefined {
  const incomplete = new Map<number, { head: Head; bytes: Uint8Array<ArrayBuffer>; filled: number }>();
  return (data) => {
    const stream = new DataView(data.buffer, data.byteOffset).getUint32(0);
    const content = data.subarray(NUMBER_LENGTH);
    if (stream === 0) {
      const head = JSON.parse(new TextDecoder().decode(content)) as Head;
      const [, , , , , follows = 0, size = 0] = head;
      if (follows === 0) return message(head, new ArrayBuffer(0));
      incomplete.set(follows, { head, bytes: new Uint8Array(size), filled: 0 });
      return undefined;
    }
    const open = incomplete.get(stream);
    if (!open) return undefined;
    open.bytes.set(content, open.filled);
    open.filled += content.length;
    if (open.filled < open.bytes.length) return undefined;
    incomplete.delete(stream);
    return message(open.head, open.bytes.buffer);
  };
}

function message([kind, id, channel, value, odd = []]: Head, bytes: ArrayBuffer): BridgeMessage {
  return { kind, id, channel, value: withOdd(value, odd, bytes) };
}

/** The value itself, or a copy with gaps where something odd stands; most values have nothing odd. */
function withoutOdd(value: unknown, path: (string | number)[], odd: Odd[], buffers: Uint8Array[]): unknown {
  const note = (type: string, bytes?: number) => void odd.push([[...path], type, bytes]);
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) note(String(value));
    return value;
  }
  if (value === undefined) return note('undefined');
  if (typeof value === 'function' || typeof value === 'symbol') throw new TypeError('Only plain data can be sent');
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof ArrayBuffer) {
    buffers.push(new Uint8Array(value));
    return note('ArrayBuffer', value.byteLength);
  }
  if (ArrayBuffer.isView(value)) {
    // Node's buffers go as what they extend, and so do arrays of other frames.
    const type = Object.prototype.toString.call(value).slice('[object '.length, -1);
    if (!Object.hasOwn(VIEWS, type)) throw new TypeError(`${type} can't be sent`);
    buffers.push(new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
    return note(type, value.byteLength);
  }
  if ('toJSON' in value) return value;
  return Array.isArray(value)
    ? listWithoutOdd(value, path, odd, buffers)
    : recordWithoutOdd(value as Record<string, unknown>, path, odd, buffers);
}

function listWithoutOdd(list: unknown[], path: (string | number)[], odd: Odd[], buffers: Uint8Array[]): unknown[] {
  let copy: unknown[] | undefined;
  for (let index = 0; index < list.length; index++) {
    path.push(index);
    const item = withoutOdd(list[index], path, odd, buffers);
    path.pop();
    if (item !== list[index]) (copy ??= [...list])[index] = item;
  }
  return copy ?? list;
}

function recordWithoutOdd(
  record: Record<string, unknown>,
  path: (string | number)[],
  odd: Odd[],
  buffers: Uint8Array[],
): Record<string, unknown> {
  let copy: Record<string, unknown> | undefined;
  for (const key of Object.keys(record)) {
    // JSON leaves such members out, and absent is what they mean.
    if (record[key] === undefined) continue;
    path.push(key);
    const member = withoutOdd(record[key], path, odd, buffers);
    path.pop();
    if (member !== record[key]) (copy ??= { ...record })[key] = member ?? null;
  }
  return copy ?? record;
}

function withOdd(value: unknown, odd: Odd[], bytes: ArrayBuffer): unknown {
  const root = { value };
  let from = 0;
  for (const [path, type, length = 0] of odd) {
    const steps = ['value', ...path];
    const last = steps.pop() ?? '';
    let holder: object = root;
    for (const step of steps) holder = ownMember(holder, step);
    const member = restored(type, bytes, from, length);
    Object.defineProperty(holder, last, { value: member, enumerable: true, configurable: true, writable: true });
    from += length;
  }
  return root.value;
}

function ownMember(holder: object, key: string | number): object {
  const member: unknown = Object.getOwnPropertyDescriptor(holder, key)?.value;
  if (typeof member !== 'object' || member === null) throw new TypeError('Broken message');
  return member;
}

function restored(type: string, bytes: ArrayBuffer, from: number, length: number): unknown {
  if (type === 'undefined') return undefined;
  if (type === 'ArrayBuffer') return bytes.slice(from, from + length);
  const View = VIEWS[type];
  if (!View) return Number(type);
  const size = View.BYTES_PER_ELEMENT;
  // Wider elements must begin at a multiple of their size.
  const aligned = from % size === 0;
  return new View(aligned ? bytes : bytes.slice(from, from + length), aligned ? from : 0, length / size);
}
