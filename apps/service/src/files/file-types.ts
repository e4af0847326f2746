const PICTURES = [
  { type: 'image/png', at: 0, bytes: [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a] },
  { type: 'image/jpeg', at: 0, bytes: [0xff, 0xd8, 0xff] },
  { type: 'image/webp', at: 8, bytes: [0x57, 0x45, 0x42, 0x50] },
];

/** Media type of a PNG, JPEG or WebP picture, told by its content alone. */
export function pictureType(content: Uint8Array): string | undefined {
  return PICTURES.find(({ at, bytes }) => bytes.every((byte, index) => content[at + index] === byte))?.type;
}
