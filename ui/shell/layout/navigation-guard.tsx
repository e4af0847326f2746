import { useCallback, useEffect, useRef, useState } from 'react';

/** Keeps a settings page with unsaved changes on screen until the user has decided about them. */
export interface NavigationGuard {
  /** The route to show: while a question is open, the one on which editing began. */
  route: string;
  setDirty: (dirty: boolean) => void;
  /** May the user leave? Asks when something is unsaved. */
  confirm: () => Promise<boolean>;
  asking: boolean;
  /** The answer to the open question; true discards the changes. */
  decide: (discard: boolean) => void;
}

/** `route` is the address now, path and query; `replace` puts another into the same history entry. */
export function useNavigationGuard(route: string, replace: (route: string) => void): NavigationGuard {
  const [safeRoute, setSafeRoute] = useState<string | null>(null);
  const [asking, setAsking] = useState(false);
  const answer = useRef<((discard: boolean) => void) | null>(null);
  const now = useRef({ route, dirty: false });
  const dirty = safeRoute !== null;
  useEffect(() => {
    now.current.route = route;
  }, [route]);

  const setDirty = useCallback((next: boolean) => {
    const { current } = now;
    if (current.dirty === next) return;
    current.dirty = next;
    setSafeRoute(next ? current.route : null);
  }, []);

  const confirm = useCallback(async () => {
    if (!now.current.dirty) return true;
    if (answer.current) return false;
    setAsking(true);
    return new Promise<boolean>((resolve) => {
      answer.current = resolve;
    });
  }, []);

  const decide = useCallback(
    (discard: boolean) => {
      if (discard) setDirty(false);
      setAsking(false);
      answer.current?.(discard);
      answer.current = null;
    },
    [setDirty],
  );

  useEffect(() => () => answer.current?.(false), []);

  useEffect(() => {
    if (!dirty) return;
    const stay = (event: Event) => event.preventDefault();
    const traverse = (event: NavigateEvent) => {
      if (event.navigationType !== 'traverse' || !event.cancelable || !event.canIntercept) return;
      event.intercept({
        precommitHandler: async () => {
          if (!(await confirm())) throw new DOMException('The user goes on editing.', 'Keep editing');
        },
      });
    };
    window.addEventListener('beforeunload', stay);
    navigation.addEventListener('navigate', traverse);
    return () => {
      window.removeEventListener('beforeunload', stay);
      navigation.removeEventListener('navigate', traverse);
    };
  }, [dirty, confirm]);

  // The address moved without asking: a deep link, a notice, a change past the router.
  useEffect(() => {
    if (safeRoute === null || route === safeRoute) return;
    void confirm().then((discard) => {
      if (!discard && now.current.route === route) replace(safeRoute);
    });
  }, [route, safeRoute, confirm, replace]);

  return { route: safeRoute ?? route, setDirty, confirm, asking, decide };
}

export function DiscardDialog({ guard }: { guard: Pick<NavigationGuard, 'asking' | 'decide'> }) {
  const dialog = useRef<HTMLDialogElement>(null);
  const { asking, decide } = guard;
  useEffect(() => {
    if (asking) dialog.current?.showModal();
    else dialog.current?.close();
  }, [asking]);
  return (
    <dialog
      ref={dialog}
      className="dialog"
      aria-label="Unsaved changes"
      onCancel={(event) => {
        event.preventDefault();
        decide(false);
      }}
    >
      <h2>Discard unsaved changes?</h2>
      <p>Your changes have not been saved.</p>
      <div className="actions">
        {/* The first button has the focus when the dialog opens. */}
        <button type="button" className="button" onClick={() => decide(false)}>
          Keep editing
        </button>
        <button type="button" className="button danger" onClick={() => decide(true)}>
          Discard changes
        </button>
      </div>
    </dialog>
  );
}
