/*
 * Values as the desktop's message bus carries them, little-endian. A signature names the
 * types: y byte, b boolean, i and u 32-bit numbers, s text, o path, g signature, v any
 * value, a list, () record, {} entry of a dictionary.
 */

/** For `v`: the value with its own signature. */
interface Variant {
  signature: string;
  value: unknown;
}

const ALIGNMENT: Readonly<Record<string, number>> = { y: 1, g: 1, v: 1, '(': 8, '{': 8, x: 8, t: 8, d: 8 };
const alignmentOf = (type: string) => ALIGNMENT[type[0] ?? ''] ?? 4;
const padding = (at: number, size: number) => (size - (at % size)) % size;

/** "sa{sv}i" as its single types. */
function typesOf(signature: string): string[] {
  const types: string[] = [];
  for (let from = 0; from < signature.length; ) {
    const end = endOfType(signature, from);
    types.push(signature.slice(from, end));
    from = end;
  }
  return types;
}

function endOfType(signature: string, from: number): number {
  const first = signature[from];
  if (first === 'a') return endOfType(signature, from + 1);
  if (first !== '(' && first !== '{') return from + 1;
  let depth = 0;
  for (let at = from; at < signature.length; at++) {
    if ('({'.includes(signature[at] ?? '')) depth++;
    if (')}'.includes(signature[at] ?? '') && --depth === 0) return at + 1;
  }
  throw new Error(`Broken signature ${signature}`);
}

/** `start` is where the bytes will lie in their message, on which the gaps depend. */
export function writeValues(signature: string, values: readonly unknown[], start = 0): Buffer {
  const parts: Buffer[] = [];
  let at = start;
  const push = (bytes: Buffer) => {
    parts.push(bytes);
    at += bytes.length;
  };
  const align = (size: number) => push(Buffer.alloc(padding(at, size)));
  const number = (value: number) => {
    align(4);
    const bytes = Buffer.alloc(4);
    bytes.writeUInt32LE(value >>> 0);
    push(bytes);
  };
  const write = (type: string, value: unknown): void => {
    const inner = type.slice(1);
    switch (type[0]) {
      case 'y':
        return push(Buffer.from([Number(value)]));
      case 'b':
      case 'i':
      case 'u':
        return number(Number(value));
      case 's':
      case 'o': {
        // The bus hangs up on whoever sends a zero within a text.
        const text = Buffer.from(`${String(value).replaceAll('\0', '')}\0`);
        number(text.length - 1);
        return push(text);
      }
      case 'g':
        return push(Buffer.from([String(value).length, ...Buffer.from(`${String(value)}\0`)]));
      case 'v': {
        const variant = value as Variant;
        write('g', variant.signature);
        return write(variant.signature, variant.value);
      }
      case 'a': {
        const items = inner[0] === '{' ? Object.entries(value as object) : (value as unknown[]);
        const from = at + padding(at, 4) + 4;
        const gap = padding(from, alignmentOf(inner));
        const list = items.map((item) => [item]);
        // Written apart first, since the length stands in front.
        const content = writeValues(inner.repeat(list.length), list.flat(), from + gap);
        number(content.length);
        push(Buffer.alloc(gap));
        return push(content);
      }
      case '(':
      case '{':
        align(8);
        return typesOf(type.slice(1, -1)).forEach((member, index) => write(member, (value as unknown[])[index]));
      default:
        throw new Error(`Unknown type ${type}`);
    }
  };
  typesOf(signature).forEach((type, index) => write(type, values[index]));
  return Buffer.concat(parts);
}

/** Variants are read as their plain values, dictionaries as records. */
export function readValues(signature: string, bytes: Buffer, start = 0): unknown[] {
  let at = start;
  const align = (size: number) => void (at += padding(at, size));
  const number = () => {
    align(4);
    at += 4;
    return bytes.readUInt32LE(at - 4);
  };
  const text = (length: number) => {
    at += length + 1;
    return bytes.toString('utf8', at - length - 1, at - 1);
  };
  const read = (type: string): unknown => {
    const inner = type.slice(1);
    switch (type[0]) {
      case 'y':
        return bytes.readUInt8(at++);
      case 'b':
        return number() === 1;
      case 'u':
        return number();
      case 'i':
        return number() | 0;
      case 's':
      case 'o':
        return text(number());
      case 'g':
        return text(bytes.readUInt8(at++));
      case 'v':
        return read(String(read('g')));
      case 'a': {
        const length = number();
        align(alignmentOf(inner));
        const end = at + length;
        const items: unknown[] = [];
        while (at < end) items.push(read(inner));
        return inner[0] === '{' ? Object.fromEntries(items as [string, unknown][]) : items;
      }
      case '(':
      case '{':
        align(8);
        return typesOf(type.slice(1, -1)).map(read);
      default:
        throw new Error(`Unknown type ${type}`);
    }
  };
  return typesOf(signature).map(read);
}
