/*
 * Draws the picture of an app from the shared catalog, and asks for the app list or a stored logo
 * where they are lacking. The catalog values are read through subscriptions, so an answer draws
 * the mark again. The choice goes from stored logo to placeholder, brand and plain icon.
 */
import { SmallIcon } from '@varnok/shell/kit/icon';
import { useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { AppFolderContext, appCatalog, cacheAppLogoOnce, loadAppCatalog, subscribeAppCatalog } from './app-catalog';
import { BRAND_MARKS } from './brand-marks';
import './app-mark.css';

interface AppMarkProps {
  id: string;
  /** Source of the logo; null for the built-in pictures only, absent to let the catalog supply it. */
  logo?: string | null;
  eager?: boolean;
}

/** The picture of a connected app. */
export function AppMark({ id, logo, eager }: AppMarkProps) {
  const folder = useContext(AppFolderContext);
  const known = useSyncExternalStore(subscribeAppCatalog, () => appCatalog.logoSource(id));
  const stored = useSyncExternalStore(subscribeAppCatalog, () => appCatalog.storedLogo(id));
  const source = logo === undefined ? known : logo;
  const state = useSyncExternalStore(subscribeAppCatalog, () => source && appCatalog.logoState(id, source));
  const loaded = useSyncExternalStore(subscribeAppCatalog, appCatalog.isLoaded);
  // A later address is tried again.
  const [failed, setFailed] = useState<string>();

  // A known value of null means that a list named the app without a logo, so only undefined counts
  // as unknown.
  const unknown = logo === undefined && known === undefined;
  useEffect(() => {
    if (unknown && !loaded && folder) void loadAppCatalog(folder);
  }, [unknown, loaded, folder]);
  // Once caching ends, state is "ready" or "failed", and either stops this from asking again until
  // the catalog clears its states.
  useEffect(() => {
    if (source && !state) void cacheAppLogoOnce(id, source);
  }, [id, source, state]);

  const address = logo === null || stored === failed ? undefined : stored;
  // With a source, the wait ends at any outcome of caching. Without a folder nobody here would ask
  // for the list, so an unknown app does not wait.
  const waits = source ? !state : unknown && !loaded && folder !== undefined;
  const brand = BRAND_MARKS.get(id);

  return (
    <span className="code-app-mark" data-app={id} aria-hidden="true">
      {address ? (
        <img src={address} alt="" loading={eager || !source ? 'eager' : 'lazy'} onError={() => setFailed(address)} />
      ) : waits ? (
        <span data-logo-placeholder="" />
      ) : brand ? (
        <img src={brand} alt="" data-brand="" />
      ) : (
        <SmallIcon n="app-window" s={14} />
      )}
    </span>
  );
}
