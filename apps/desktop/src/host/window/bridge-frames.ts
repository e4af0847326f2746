/*
 * What travels between page and shell. A message is one WebSocket message with its head:
 * the length of the bytes that follow it (32 bits), then JSON text; and the bytes of all
 * buffers in it, in pieces, so that a large file holds up neither side.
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
type Head = [kind: Kind, id: number, channel: string, value: unknown, odd?: Odd[]];

const PIECE = 1024 * 1024;
const SIZE_LENGTH = 4;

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

/** The pieces to send, in order. */
export function encode({ kind, id, channel, value }: BridgeMessage): Uint8Array<ArrayBuffer>[] {
  const odd: Odd[] = [];
  const buffers: Uint8Array<ArrayBuffer>[] = [];
  const plain = withoutOdd(value, [], odd, buffers);
  const head: Head = odd.length > 0 ? [kind, id, channel, plain, odd] : [kind, id, channel, plain];
  const text = new TextEncoder().encode(JSON.stringify(head));
  const first = new Uint8Array(SIZE_LENGTH + text.length);
  const size = buffers.reduce((sum, buffer) => sum + buffer.length, 0);
  new DataView(first.buffer).setUint32(0, size);
  first.set(text, SIZE_LENGTH);
  const pieces = [first];
  for (const buffer of buffers) {
    for (let from = 0; from < buffer.length; from += PIECE) pieces.push(buffer.subarray(from, from + PIECE));
  }
  return pieces;
}

/** Takes the pieces as they come; answers the message that a piece completes. */
export function decoder(): (piece: Uint8Array) => BridgeMessage | undefined {
  let head: Head | undefined;
  let bytes = new Uint8Array(0);
  let filled = 0;
  return (piece) => {
    if (head) {
      bytes.set(piece, filled);
      filled += piece.length;
    } else {
      bytes = new Uint8Array(new DataView(piece.buffer, piece.byteOffset).getUint32(0));
      filled = 0;
      head = JSON.parse(new TextDecoder().decode(piece.subarray(SIZE_LENGTH))) as Head;
    }
    if (filled < bytes.length) return undefined;
    const [kind, id, channel, value, odd = []] = head;
    head = undefined;
    return { kind, id, channel, value: withOdd(value, odd, bytes.buffer) };
  };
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
