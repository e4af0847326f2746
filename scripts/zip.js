import { closeSync, openSync, readSync, statSync, writeSync } from 'node:fs';
import { crc32, deflateRawSync } from 'node:zlib';

const LOCAL = 0x04034b50;
const CENTRAL = 0x02014b50;
const END = 0x06054b50;
const STORED = 0;
const DEFLATED = 8;
/** Version 2.0, made on Unix: the attributes hold the file's mode. */
const VERSION = 20;
const UNIX = 3 << 8;
const UTF8_NAMES = 0x800;
const REGULAR_FILE = 0o100000;
/** 1 January 1980, so that equal contents give equal archives. */
const DATE = 0x21;

/** Writes an archive of files, given as `{ name, mode, bytes }` or with a function for the bytes. */
export function writeZip(archive, entries) {
  const file = openSync(archive, 'w');
  const central = [];
  let offset = 0;
  const write = (...buffers) => {
    for (const buffer of buffers) offset += writeSync(file, buffer);
  };
  try {
    for (const entry of entries) {
      const bytes = typeof entry.bytes === 'function' ? entry.bytes() : entry.bytes;
      const name = Buffer.from(entry.name);
      const deflated = deflateRawSync(bytes);
      const smaller = deflated.length < bytes.length;
      const body = smaller ? deflated : bytes;
      const facts = Buffer.alloc(26);
      facts.writeUInt16LE(VERSION, 0);
      facts.writeUInt16LE(UTF8_NAMES, 2);
      facts.writeUInt16LE(smaller ? DEFLATED : STORED, 4);
      facts.writeUInt16LE(DATE, 8);
      facts.writeUInt32LE(crc32(bytes), 10);
      facts.writeUInt32LE(body.length, 14);
      facts.writeUInt32LE(bytes.length, 18);
      facts.writeUInt16LE(name.length, 22);
      const place = Buffer.alloc(14);
      place.writeUInt32LE(((REGULAR_FILE | entry.mode) << 16) >>> 0, 6);
      place.writeUInt32LE(offset, 10);
      central.push(signature(CENTRAL), uint16(VERSION | UNIX), facts, place, name);
      write(signature(LOCAL), facts, name, body);
    }
    const start = offset;
    write(...central);
    const end = Buffer.alloc(18);
    const count = central.length / 5;
    end.writeUInt16LE(count, 4);
    end.writeUInt16LE(count, 6);
    end.writeUInt32LE(offset - start, 8);
    end.writeUInt32LE(start, 12);
    write(signature(END), end);
  } finally {
    closeSync(file);
  }
}

/** Names in an archive that `writeZip` made, each with a text that changes with the file. */
export function listZip(archive) {
  const file = openSync(archive, 'r');
  const read = (position, length) => {
    const buffer = Buffer.alloc(length);
    readSync(file, buffer, 0, length, position);
    return buffer;
  };
  try {
    const end = read(statSync(archive).size - 22, 22);
    if (end.readUInt32LE(0) !== END) throw new Error(`${archive} is no package`);
    const list = read(end.readUInt32LE(16), end.readUInt32LE(12));
    const marks = new Map();
    for (let at = 0; at < list.length; ) {
      const length = list.readUInt16LE(at + 28);
      const name = list.toString('utf8', at + 46, at + 46 + length);
      marks.set(name, [list.readUInt32LE(at + 16), list.readUInt32LE(at + 24), list.readUInt32LE(at + 38)].join());
      at += 46 + length;
    }
    return marks;
  } finally {
    closeSync(file);
  }
}

function signature(value) {
  const buffer = Buffer.alloc(4);
  buffer.writeUInt32LE(value);
  return buffer;
}

function uint16(value) {
  const buffer = Buffer.alloc(2);
  buffer.writeUInt16LE(value);
  return buffer;
}
