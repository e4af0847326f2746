import { SCHEME } from './environment';

/** The route when it leads to a product; anything else may not be opened from outside. */
export function appRoute(route: string): string | undefined {
  return /^\/(?:chat|create|code)(?:\?[A-Za-z0-9=&_-]*)?$/.test(route) ? route : undefined;
}

/** The route of the first deep link among a process's arguments; its path is ignored. */
export function deepLink(args: readonly string[]): string | undefined {
  const link = args.find((arg) => arg.startsWith(`${SCHEME}://`));
  if (!link || !URL.canParse(link)) return undefined;
  const { host, search } = new URL(link);
  return appRoute(`/${host}${search}`);
}
