/** Any picture as a JPEG whose longer side has at most `longest` pixels. */
export async function toJpeg(image: Uint8Array, longest: number, quality: number): Promise<Uint8Array> {
  // Loaded with the first picture: it would hold up every start.
  const { default: sharp } = await import('sharp');
  return await sharp(image)
    .autoOrient()
    .resize({ width: longest, height: longest, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: 'white' })
    .jpeg({ quality })
    .toBuffer();
}
