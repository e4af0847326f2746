import { perWindow } from '@varnok/shell/lib/storage';
import { useState } from 'react';

const KEY = 'varnok-code-unsent:';

type Area = typeof perWindow;

/**
 * What stands in a form until it is sent or dropped: the user may look something up elsewhere meanwhile.
 * A form that is there again after a restart keeps it in the storage that is, too.
 */
export const readUnsent = (place: string, storage: Area = perWindow): unknown => storage.readJson(KEY + place);

export function keepUnsent(place: string, entered: object | string | undefined, storage: Area = perWindow) {
  if (entered) storage.writeJson(KEY + place, entered);
  else storage.remove(KEY + place);
}

/** An address with a password, also while it is typed: "http://ada:secret@example.com". */
const SECRET_ADDRESS = /^\s*https?:\/\/[^/\s]*:[^/\s]*(@|$)/i;

/** The same for a field of text. Mount it anew for another place. */
export function useUnsentText(place: string, storage?: Area): [text: string, setText: (text: string) => void] {
  const [text, show] = useState(() => String(readUnsent(place, storage) ?? ''));
  const setText = (next: string) => {
    keepUnsent(place, SECRET_ADDRESS.test(next) ? undefined : next, storage);
    show(next);
  };
  return [text, setText];
}
