import type { Pages, Sender } from '../host/application-host';
import type { RequestChannel, RequestResult } from '../shared/channels';

/** Answers one channel. What the page sends is checked by the handler itself. */
export type Handler<C extends RequestChannel> = (...values: unknown[]) => RequestResult<C> | Promise<RequestResult<C>>;
export type Handlers<C extends RequestChannel = RequestChannel> = { [K in C]: Handler<K> };

/** Registers the handlers; none of them runs for a page that is not the interface. */
export function registerIpc(pages: Pick<Pages, 'appOrigin' | 'handle'>, handlers: Partial<Handlers>): void {
  for (const [channel, handler] of Object.entries(handlers)) {
    pages.handle(channel, (sender, ...values) => {
      if (!isTrusted(sender, pages.appOrigin)) throw new Error('Untrusted sender');
      return handler(...values);
    });
  }
}

function isTrusted(sender: Sender, appOrigin: string): boolean {
  return sender.url?.startsWith(`${appOrigin}/`) === true;
}

/** Answers channels of what this build or system does not have. */
export function notAvailable(): never {
  throw new Error('Not available');
}
