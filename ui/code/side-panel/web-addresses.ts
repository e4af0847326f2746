/*
 * Recognises typed addresses, shortens addresses for display and keeps a short list of visited web
 * pages in persistent storage. Remembering a page builds on the filtered reading of that list, so
 * entries that aren't strings disappear at the next write.
 */
import { persistent } from '@varnok/shell/lib/storage';

const RECENT_KEY = 'varnok-code-browser-recent';
const MOST_RECENT = 8;

const SCHEME = /^(?:https?|file):/i;
const LOCAL = /^(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?(?:\/|$)/i;
const DOMAIN = /^[a-z\d-]+(?:\.[a-z\d-]+)+(?::\d+)?(?:\/|$)/i;

/** True for what the shell would take as an address too. */
export function looksLikeUrl(text: string): boolean {
  const typed = text.trim();
  return !/\s/.test(typed) && [SCHEME, LOCAL, DOMAIN].some((form) => form.test(typed));
}

/** An address as it is shown. */
export function displayUrl(url: string): string {
  return url.replace(/^https?:\/\//, '').replace(/\/$/, '');
}

/** Newest first. */
export function recentBrowserPages(): string[] {
  const stored = persistent.readJson(RECENT_KEY);
  return Array.isArray(stored) ? stored.filter((url) => typeof url === 'string').slice(0, MOST_RECENT) : [];
}

export function rememberBrowserPage(url: string) {
  if (!/^https?:/.test(url)) return;
  // Taking the page out before putting it in front keeps the list free of a second copy: with [a,
  // b, c] stored, remembering c writes [c, a, b].
  const others = recentBrowserPages().filter((other) => other !== url);
  persistent.writeJson(RECENT_KEY, [url, ...others].slice(0, MOST_RECENT));
}
