import { useMemo, useSyncExternalStore } from 'react';

/** Called after every change of the address, also one made past this router. */
const listeners = new Set<() => void>();
const changed = () => {
  for (const listener of listeners) listener();
};

/** Wraps the page's history once, before anything reads a route. */
export function installRouter() {
  window.addEventListener('popstate', changed);
  for (const method of ['pushState', 'replaceState'] as const) {
    const original = history[method].bind(history);
    history[method] = (...values) => {
      original(...values);
      changed();
    };
  }
}

function onRouteChange(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function go(href: string, method: 'pushState' | 'replaceState') {
  const target = new URL(href, location.href);
  if (target.origin === location.origin) history[method](null, '', target.pathname + target.search + target.hash);
  else location.assign(target);
}

export const clientRouter = {
  push: (href: string) => go(href, 'pushState'),
  replace: (href: string) => go(href, 'replaceState'),
  back: () => history.back(),
  forward: () => history.forward(),
  refresh: changed,
};

export const useRouter = () => clientRouter;

/** Path and query of the address, as routes are compared and stored. */
export const currentRoute = () => location.pathname + location.search;

export const useRoute = () => useSyncExternalStore(onRouteChange, currentRoute);

export const usePathname = () => useSyncExternalStore(onRouteChange, () => location.pathname);

export function useSearchParams() {
  const query = useSyncExternalStore(onRouteChange, () => location.search);
  return useMemo(() => new URLSearchParams(query), [query]);
}
