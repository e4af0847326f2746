import type { ComputerState, RecentApp } from '@varnok/desktop/shared/desktop-records';
import { desktop, failure } from '@varnok/shell/bridge';
import { useNewest } from '@varnok/shell/lib/newest';
import { useNewestAnswer } from '@varnok/shell/lib/newest-answer';
import { isWindows } from '@varnok/shell/lib/platform';
import { useCallback, useEffect, useRef, useState } from 'react';

interface RecentAppOwner {
  isMenuOpen: boolean;
  closeMenu: () => void;
  notify: (text: string) => void;
}

/**
 * The application whose window the add menu offers as an appshot. While that
 * menu is open the offer stays, so that a row never changes under the pointer.
 */
export function useRecentApp({ isMenuOpen, closeMenu, notify }: RecentAppOwner) {
  const close = useNewest(closeMenu);
  const [recent, setRecent] = useState<RecentApp>();
  const begin = useNewestAnswer();
  const isDue = useRef(false);
  const isOpen = useRef(isMenuOpen);

  const load = useCallback(async () => {
    if (!isWindows()) return;
    if (isOpen.current) {
      isDue.current = true;
      return;
    }
    isDue.current = false;
    const isWanted = begin();
    const found = await desktop.appshots.recent().catch(() => null);
    if (isWanted()) setRecent(found ?? undefined);
  }, [begin]);

  useEffect(() => {
    isOpen.current = isMenuOpen;
    if (!isMenuOpen && isDue.current) void load();
  }, [isMenuOpen, load]);

  useEffect(() => {
    if (!isWindows()) return;
    void load();
    const reload = () => void load();
    const stop = desktop.appshots.onStatus(reload);
    const left = () => close()();
    window.addEventListener('focus', reload);
    window.addEventListener('blur', left);
    return () => {
      stop();
      window.removeEventListener('blur', left);
      window.removeEventListener('focus', reload);
    };
  }, [load, close]);

  const attach = useCallback(
    async (id: number) => {
      setRecent(undefined);
      try {
        await desktop.appshots.captureRecent(id);
      } catch (error) {
        notify(failure(error));
      }
      void load();
    },
    [load, notify],
  );
  return { recent, attach };
}

/** The task that the Computer works on, anywhere. */
export function useComputerState(): ComputerState | null {
  const [state, setState] = useState<ComputerState | null>(null);
  useEffect(() => {
    // News that come before the answer are newer than it.
    let isAsked = true;
    const stop = desktop.computer.onState((next) => {
      isAsked = false;
      setState(next ?? null);
    });
    desktop.computer
      .status()
      .then((now) => isAsked && setState(now ?? null))
      .catch(() => undefined);
    return () => {
      isAsked = false;
      stop();
    };
  }, []);
  return state;
}
