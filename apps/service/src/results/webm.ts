import type { Size } from './picture-size';

/*
 * A lossy WebP picture holds exactly one key frame of VP8, the video format of WebM.
 * So a clip can be written out of such pictures, without any codec: it plays
 * everywhere, and can be entered at each of its frames.
 */

/** Writes the pictures as a clip. All must be lossy WebP of this size. */
export function writeWebm(pictures: readonly Buffer[], { width, height }: Size, framesPerSecond: number): Buffer {
  const timeOf = (frame: number) => Math.round((frame * 1000) / framesPerSecond);
  const frames = pictures.map(vp8Of);
  const clusters: { start: number; bytes: Buffer }[] = [];
  for (let start = 0; start < frames.length; start += framesPerSecond) {
    const blocks = frames.slice(start, start + framesPerSecond).map((frame, index) => {
      const head = Buffer.from([0x81, 0, 0, 0x80]);
      head.writeInt16BE(timeOf(start + index) - timeOf(start), 1);
      return element('a3', head, frame);
    });
    clusters.push({
      start: timeOf(start),
      bytes: element('1f43b675', element('e7', number(timeOf(start))), ...blocks),
    });
  }
  const duration = Buffer.alloc(8);
  duration.writeDoubleBE(timeOf(frames.length));
  const info = element(
    '1549a966',
    // Times are milliseconds.
    element('2ad7b1', number(1_000_000)),
    element('4489', duration),
    element('4d80', Buffer.from('Varnok')),
    element('5741', Buffer.from('Varnok')),
  );
  const track = element(
    'ae',
    element('d7', number(1)),
    element('73c5', number(1)),
    element('83', number(1)),
    element('86', Buffer.from('V_VP8')),
    element('e0', element('b0', number(width)), element('ba', number(height))),
  );
  const tracks = element('1654ae6b', track);
  // Places are as long as numbers can be, so the list has its size before they are known.
  const cuesAt = (first: number) => {
    let place = first;
    const points = clusters.map(({ start, bytes }) => {
      const at = element('b7', element('f7', number(1)), element('f1', number(place)));
      place += bytes.length;
      return element('bb', element('b3', number(start)), at);
    });
    return element('1c53bb6b', ...points);
  };
  const before = info.length + tracks.length;
  const cues = cuesAt(before + cuesAt(0).length);
  const header = element(
    '1a45dfa3',
    element('4286', number(1)),
    element('42f7', number(1)),
    element('42f2', number(4)),
    element('42f3', number(8)),
    element('4282', Buffer.from('webm')),
    element('4287', number(2)),
    element('4285', number(2)),
  );
  return Buffer.concat([header, element('18538067', info, tracks, cues, ...clusters.map(({ bytes }) => bytes))]);
}

function vp8Of(webp: Buffer): Buffer {
  for (let at = 12; at + 8 <= webp.length; ) {
    const size = webp.readUInt32LE(at + 4);
    if (webp.toString('latin1', at, at + 4) === 'VP8 ') return webp.subarray(at + 8, at + 8 + size);
    at += 8 + size + (size % 2);
  }
  throw new Error('A frame is no lossy WebP picture.');
}

function element(id: string, ...contents: Buffer[]): Buffer {
  const size = number(contents.reduce((sum, { length }) => sum + length, 0));
  // The first bit tells that the size takes all eight bytes.
  size[0] = 0x01;
  return Buffer.concat([Buffer.from(id, 'hex'), size, ...contents]);
}

function number(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64BE(BigInt(value));
  return bytes;
}
