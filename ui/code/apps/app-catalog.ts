import type { AppRecord } from '@varnok/desktop/shared/code-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { code } from '@varnok/shell/bridge';
import { createContext } from 'react';
import { addAppNames, isAppId } from './app-names';

/*
 * What the page knows of the connected apps, once for the whole run: names,
 * logo sources and the copies of the logos that the shell keeps on disk.
 */

type LogoState = 'ready' | 'failed';

/** App id to the address of its logo, or null when the app has none. */
const logoSources = new Map<string, string | null>();
/** App id to the shell's copy of its logo. */
const storedLogos = new Map<string, string>();
/** By id and source. */
const logoStates = new Map<string, LogoState>();
const pendingLogos = new Set<string>();
const listeners = new Set<() => void>();
let request: Promise<void> | undefined;
let loaded = false;

/** Folder through which a mark may ask for the app list; absent outside the workspace. */
export const AppFolderContext = createContext<string | undefined>(undefined);

export function subscribeAppCatalog(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function notifyAppCatalog() {
  for (const listener of listeners) listener();
}

function appLogoUrl(id: string): string {
  return `/code-app-logo?id=${encodeURIComponent(id)}`;
}

/** Takes in any list of apps that reached the page. */
export function ingestAppCatalog(apps: readonly AppRecord[]) {
  addAppNames(apps);
  let changed = false;
  for (const { id, logo = null } of apps) {
    if (logoSources.get(id) === logo) continue;
    logoSources.set(id, logo);
    changed = true;
  }
  if (changed) notifyAppCatalog();
}

export function readAppRecords(value: unknown): AppRecord[] {
  return Array.isArray(value) ? value.filter(isAppRecord) : [];
}

function isAppRecord(value: unknown): value is AppRecord {
  if (!isPlainObject(value) || !isAppId(value.id) || typeof value.name !== 'string') return false;
  return value.logo == null || optionalString(value.logo) !== undefined;
}

/** One request serves all marks of the page, whoever asks first. */
export function loadAppCatalog(folder: string): Promise<void> {
  request ??= code
    .call('apps.catalog', { directory: folder })
    .then((apps) => ingestAppCatalog(readAppRecords(apps)))
    .catch(() => undefined)
    .then(() => {
      loaded = true;
      notifyAppCatalog();
    });
  return request;
}

/** Asks the shell to keep a copy of a logo; it downloads only what is new. */
export async function cacheAppLogoOnce(id: string, source: string) {
  const key = logoKey(id, source);
  if (pendingLogos.has(key)) return;
  pendingLogos.add(key);
  const result = await code.cacheAppLogo(id, source).catch(() => false as const);
  // Without a new address the page would go on showing the picture it holds.
  if (result === 'updated') storedLogos.set(id, `${appLogoUrl(id)}&v=${Date.now()}`);
  if (result === 'unchanged' && !storedLogos.has(id)) storedLogos.set(id, appLogoUrl(id));
  logoStates.set(key, result ? 'ready' : 'failed');
  pendingLogos.delete(key);
  notifyAppCatalog();
}

function logoKey(id: string, source: string): string {
  return `${id}/${source}`;
}

/** What a mark draws by. */
export const appCatalog = {
  /** Absent while no list has named the app. */
  logoSource: (id: string) => logoSources.get(id),
  storedLogo: (id: string) => storedLogos.get(id),
  logoState: (id: string, source: string) => logoStates.get(logoKey(id, source)),
  isLoaded: () => loaded,
};

/** Logos that were stored before this page was served show at once. */
function startCatalog() {
  for (const id of document.documentElement.dataset.appLogos?.split(' ') ?? []) {
    if (isAppId(id)) storedLogos.set(id, appLogoUrl(id));
  }
  window.addEventListener('online', () => {
    request = undefined;
    loaded = false;
    logoStates.clear();
    notifyAppCatalog();
  });
}

if (globalThis.document) startCatalog();
