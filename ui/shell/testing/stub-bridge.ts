import type { Unsubscribe, VarnokDesktop } from '@varnok/desktop/shared/bridge';

type Members = Record<string, unknown>;
type Listen<V extends unknown[]> = (listener: (...values: V) => void) => Unsubscribe;

const GROUPS = ['computer', 'account', 'code', 'browser', 'update', 'textMenu', 'files', 'prefs', 'appshots', 'canvas'];
const heardBy = new WeakMap<object, Set<unknown>>();

/** Members come into being when they are first used; a test replaces what it needs. */
function group(): Members {
  return new Proxy<Members>(
    {},
    {
      get(members, name) {
        if (typeof name === 'symbol') return undefined;
        members[name] ??= GROUPS.includes(name) ? group() : /^on[A-Z]/.test(name) ? listen() : answerNothing(name);
        return members[name];
      },
    },
  );
}

/** A watch answers what ends it, all other calls something to wait for. */
const answerNothing = (name: string) => (name === 'watch' ? () => () => undefined : async () => undefined);

function listen() {
  const listeners = new Set<unknown>();
  const member = (listener: unknown) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  heardBy.set(member, listeners);
  return member;
}

/** Tests answer all requests to the Code host in one function. */
interface StubBridge extends Omit<VarnokDesktop, 'code'> {
  readonly code: Omit<VarnokDesktop['code'], 'call'> & {
    call: (method: string, params?: Record<string, unknown>) => Promise<unknown>;
  };
}

/**
 * The bridge of component tests, `window.varnokDesktop` in each of them. Calls
 * answer nothing until the test gives them an answer:
 *
 *     bridge.account.status = async () => ({ signedIn: false });
 *     raise(bridge.account.onChanged);
 */
export const bridge = group() as unknown as StubBridge;
Object.assign(bridge, { platform: 'linux' });
Object.assign(window, { varnokDesktop: bridge });

/** Sends an event of the shell to everyone who listens. */
export function raise<V extends unknown[]>(member: Listen<V>, ...values: V) {
  for (const listener of [...(heardBy.get(member) ?? [])] as ((...values: V) => void)[]) listener(...values);
}
