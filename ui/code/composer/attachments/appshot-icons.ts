import { isPlainObject } from '@varnok/desktop/shared/values';
import { persistent } from '@varnok/shell/lib/storage';

/*
 * Sent messages don't carry the icons of their appshots, so the last ones are
 * kept here: application name to PNG in Base64, the newest last.
 */

const KEY = 'varnok-appshot-icons';
const MOST = 40;

export function rememberAppshotIcon(app: string, icon: string | null | undefined) {
  if (!icon) return;
  const icons = readIcons();
  icons.delete(app);
  icons.set(app, icon);
  persistent.writeJson(KEY, Object.fromEntries([...icons].slice(-MOST)));
}

export function appshotIconOf(app: string): string | undefined {
  return readIcons().get(app);
}

function readIcons(): Map<string, string> {
  const stored = persistent.readJson(KEY);
  const entries = isPlainObject(stored) ? Object.entries(stored) : [];
  return new Map(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}
