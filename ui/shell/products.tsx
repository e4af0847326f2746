import { type ComponentType, lazy, useEffect, useState } from 'react';
import { pathOf } from './layout/routes';

/**
 * A product in a chunk of its own. Once that is loaded the product is drawn at once; what
 * React itself has waited for, it holds back until 300 ms have passed.
 */
function product<P extends object>(importChunk: () => Promise<{ default: ComponentType<P> }>) {
  let loaded: ComponentType<P> | undefined;
  const Waiting = lazy(importChunk);
  return {
    isLoaded: () => loaded !== undefined,
    async load() {
      loaded = (await importChunk()).default;
    },
    Screen(props: P) {
      const [Screen] = useState(() => loaded ?? Waiting);
      return <Screen {...props} />;
    },
  };
}

const chat = product(() => import('@varnok/chat/chat-screen'));
const code = product(() => import('@varnok/code/code-app'));

export const ChatScreen = chat.Screen;
export const CodeApp = code.Screen;
export { CreateCanvas } from '@varnok/create/create-canvas';

const chunkOf = (path: string) => (path === '/code' ? code : path === '/chat' ? chat : undefined);

/** Completes when the product of this path can be drawn; a failure shows when it is drawn. */
export async function loadProduct(path: string): Promise<void> {
  await chunkOf(path)
    ?.load()
    .catch(() => {});
}

/** The given route, once its product is loaded; until then the one before, or the page would be blank meanwhile. */
export function useLoadedRoute(route: string): string {
  const [last, setLast] = useState(route);
  const path = pathOf(route);
  useEffect(() => {
    let isLatest = true;
    void loadProduct(path).then(() => {
      if (isLatest) setLast(route);
    });
    return () => {
      isLatest = false;
    };
  }, [path, route]);
  return chunkOf(path)?.isLoaded() === false ? last : route;
}
