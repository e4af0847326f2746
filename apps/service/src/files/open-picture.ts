import sharp from 'sharp';

/** A picture from outside. Like browsers, this takes photos with small mistakes in them, of which there are many. */
export const openPicture = (content: string | Uint8Array) => sharp(content, { failOn: 'truncated' }).autoOrient();
