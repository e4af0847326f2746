const APP_PATHS = ['/chat', '/create', '/code', '/settings'];

/** What shows first: the start preference, else the last route, else Chat. */
export function firstRoute(start: string | undefined, last: string | null): string {
  if (start === 'chat' || start === 'create' || start === 'code') return `/${start}`;
  return last !== null && APP_PATHS.some((path) => last.startsWith(path)) ? last : '/chat';
}
