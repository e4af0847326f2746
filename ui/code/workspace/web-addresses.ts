import { persistent } from '@varnok/shell/lib/storage';

const RECENT_KEY = 'varnok-code-browser-recent';
const MOST_RECENT = 8;

/** An address as it is shown. */
export function displayUrl(url: string): string {
  return url.replace(/^https?:\/\//, '').replace(/\/$/, '');
}

/** "package.json" may be a file as well as a web site: without scheme, port and path both are meant. */
export function mayBeFileName(address: string): boolean {
  return !/[:/]|^(?:localhost|127\.0\.0\.1)$/i.test(address);
}

/** Newest first. */
export function recentBrowserPages(): string[] {
  const stored = persistent.readJson(RECENT_KEY);
  return Array.isArray(stored) ? stored.filter((url) => typeof url === 'string').slice(0, MOST_RECENT) : [];
}

export function rememberBrowserPage(url: string) {
  if (!/^https?:/.test(url)) return;
  const others = recentBrowserPages().filter((other) => other !== url);
  persistent.writeJson(RECENT_KEY, [url, ...others].slice(0, MOST_RECENT));
}
