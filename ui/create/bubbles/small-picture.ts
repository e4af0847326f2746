import type { CreateReference } from '@varnok/desktop/shared/service-records';
import { chatFileUrl } from '@varnok/shell/viewers/file-urls';
import { useEffect, useState } from 'react';

/** No larger than a bubble can show. */
export const smallPictureUrl = (session: string, reference: CreateReference) =>
  `${chatFileUrl(session, reference, 'content')}&small=1`;

/** How long until a picture that didn't come is asked for again. */
const RETRIES_MS = [1000, 5000, 20_000];

/** Reads and decodes a picture beside the page, which is never held up by it. */
export async function loadPicture(address: string, signal: AbortSignal): Promise<ImageBitmap> {
  const answer = await fetch(address, { signal });
  if (!answer.ok) throw new Error(`The picture did not come: ${answer.status}`);
  return await createImageBitmap(await answer.blob());
}

/** The picture once it is there, false when it can't be had; the last one stays until then. */
export function usePicture(address: string): ImageBitmap | false | undefined {
  const [picture, setPicture] = useState<ImageBitmap | false>();
  useEffect(() => {
    const leaving = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const load = async (tries: number) => {
      const loaded = await loadPicture(address, leaving.signal).catch(() => false as const);
      if (leaving.signal.aborted) {
        if (loaded) loaded.close();
        return;
      }
      setPicture(loaded);
      const delay = RETRIES_MS[tries];
      if (!loaded && delay !== undefined) timer = setTimeout(() => void load(tries + 1), delay);
    };
    void load(0);
    return () => {
      leaving.abort();
      clearTimeout(timer);
    };
  }, [address]);
  useEffect(
    () => () => {
      if (picture) picture.close();
    },
    [picture],
  );
  return picture;
}
