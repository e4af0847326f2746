import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { draftOf } from './drafts';

/**
 * A draft for the composer that shows it, which renders again only when the outline
 * changes: a key press costs the same in any draft.
 */
export function useDraft(key: string, notify: (text: string) => void) {
  const [{ draft, initial }] = useState(() => {
    const opened = draftOf(key);
    return { draft: opened, initial: opened.begin() };
  });
  useEffect(() => draft.tellBy(notify), [draft, notify]);
  const outline = useStore(draft.outline);
  return useMemo(() => ({ initial, ...draft, ...outline }), [initial, draft, outline]);
}

export type ShownDraft = ReturnType<typeof useDraft>;
