import { perWindow } from '@varnok/shell/lib/storage';
import { useState } from 'react';

const KEY = 'varnok-code-unsent:';

/** What stands in a form until it is sent or dropped: the user may look something up elsewhere meanwhile. */
export const readUnsent = (place: string): unknown => perWindow.readJson(KEY + place);

export function keepUnsent(place: string, entered: object | string | undefined) {
  if (entered) perWindow.writeJson(KEY + place, entered);
  else perWindow.remove(KEY + place);
}

/** The same for a field of text. Mount it anew for another place. */
export function useUnsentText(place: string): [text: string, setText: (text: string) => void] {
  const [text, show] = useState(() => String(readUnsent(place) ?? ''));
  const setText = (next: string) => {
    keepUnsent(place, next);
    show(next);
  };
  return [text, setText];
}
