/* A worker that turns the bytes of a picture into one that can be painted. */

interface Job {
  id: number;
  bytes: Uint8Array<ArrayBuffer>;
  type: string;
}

let last: Promise<unknown> = Promise.resolve();

async function decode({ id, bytes, type }: Job, before: Promise<unknown>): Promise<void> {
  const decoded = createImageBitmap(new Blob([bytes], { type }), { colorSpaceConversion: 'none' });
  const picture = await decoded.catch(() => undefined);
  // In the order in which they came.
  await before;
  postMessage({ id, picture }, { transfer: picture ? [picture] : [] });
}
self.onmessage = ({ data }: MessageEvent<Job>) => {
  last = decode(data, last);
};
