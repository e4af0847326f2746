export type ByteTest = (bytes: Uint8Array) => boolean;

/** Does the text stand at this place, one byte for each character? */
export function spells(text: string, at = 0): ByteTest {
  const wanted = Buffer.from(text, 'latin1');
  return (bytes) => wanted.equals(bytes.subarray(at, at + wanted.length));
}

export function allOf(...tests: ByteTest[]): ByteTest {
  return (bytes) => tests.every((test) => test(bytes));
}

export function anyOf(...tests: ByteTest[]): ByteTest {
  return (bytes) => tests.some((test) => test(bytes));
}

export const isPng = spells('\x89PNG\r\n\x1a\n');
export const isJpeg = spells('\xff\xd8\xff');
export const isWebp = allOf(spells('RIFF'), spells('WEBP', 8));
