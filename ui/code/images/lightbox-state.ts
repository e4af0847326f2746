import { useCallback, useState } from 'react';
import { DEFAULT_LIGHTBOX_VIEW, type LightboxView } from './lightbox-view';
import type { MarkTool } from './mark-mode-bar';
import type { ImageSize } from './marks-record';

/** How the shown picture is looked at; the next one begins anew. */
export interface LightboxState {
  showsText: boolean;
  tool: MarkTool;
  showsMarks: boolean;
  view: LightboxView;
  size?: ImageSize;
  hasFailed: boolean;
  /** Space turns every press into a move of the picture. */
  isHolding: boolean;
}

export type LightboxChange = Partial<LightboxState> | ((state: LightboxState) => Partial<LightboxState>);

const FRESH: LightboxState = {
  showsText: false,
  tool: 'view',
  showsMarks: true,
  view: DEFAULT_LIGHTBOX_VIEW,
  hasFailed: false,
  isHolding: false,
};

/** Belongs to one picture: another one finds it fresh. */
export function useLightboxState(id: string) {
  const [held, setHeld] = useState({ id, state: FRESH });
  const update = useCallback(
    (change: LightboxChange) =>
      setHeld((old) => {
        const state = old.id === id ? old.state : FRESH;
        return { id, state: { ...state, ...(typeof change === 'function' ? change(state) : change) } };
      }),
    [id],
  );
  return [held.id === id ? held.state : FRESH, update] as const;
}
