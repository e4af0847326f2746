/*
 * Keeps the apps of a folder and carries out connecting, cancelling and disconnecting them.
 * Connecting asks the host for a link, remembers the attempt as pending and opens the page; an
 * effect then polls its status until it is no longer "connecting". Whatever ends an attempt loads
 * the list again. User actions run one at a time, and polling rests while one is running.
 */
import type { AppRecord, AppSignInLink } from '@varnok/desktop/shared/code-records';
import { code, failure } from '@varnok/shell/bridge';
import { useNewestAnswer } from '@varnok/shell/lib/newest-answer';
import { useCallback, useEffect, useRef, useState } from 'react';
import { ingestAppCatalog, readAppRecords } from '../apps/app-catalog';
import { readSignInLink, readText } from './plugin-records';

/** A sign-in that did not end connected. */
export interface Outcome {
  app: string;
  status: string;
  /**
   * Set only when connecting itself failed; an attempt that ended by its status has none.
   */
  message?: string;
}

/** The host says so while its list is away for a moment; then what is known stays on screen. */
export const APPS_UNAVAILABLE_TEXT = 'Apps aren’t available right now. Try again later.';

/** Milliseconds until the sign-in is asked about: at first, later, after a failure. */
const POLL = { first: 1200, next: 2000, afterFailure: 5000 };

/** By folder: whoever comes back finds them at once, and they are asked for anew. */
const known = new Map<string, readonly AppRecord[]>();

/** The apps of the catalogue, and what leads in and out of them. */
export function useAppConnection(folder: string, show: (detail: { id: string }) => void) {
  const [apps, setApps] = useState(() => known.get(folder));
  const [pending, setPending] = useState<{ app: string; link: AppSignInLink }>();
  const [outcome, setOutcome] = useState<Outcome>();
  const [catalogError, setCatalogError] = useState<string>();
  const [actionError, setActionError] = useState<{ text: string; app?: string }>();
  const [isLoading, setLoading] = useState(true);
  const [isBusy, setBusy] = useState(false);
  // A ref besides the state, because it changes at once. Two clicks before the next render would
  // both still see isBusy as false.
  const isWorking = useRef(false);
  const beginLoad = useNewestAnswer();
  const beginConnect = useNewestAnswer();

  const load = useCallback(async () => {
    // A later load makes this one outdated, and its list, error and end of loading are then all
    // ignored.
    const isNewest = beginLoad();
    setLoading(true);
    try {
      const list = readAppRecords(await code.call('apps.catalog', { directory: folder }));
      if (!isNewest()) return;
      ingestAppCatalog(list);
      known.set(folder, list);
      setApps(list);
      setCatalogError(undefined);
    } catch (error) {
      // The apps stay as they were, so a failed refresh shows its error without emptying the list.
      if (isNewest()) setCatalogError(failure(error));
    }
    if (isNewest()) setLoading(false);
  }, [folder, beginLoad]);
  useEffect(() => void load(), [load]);

  const clearActionError = useCallback(() => setActionError(undefined), []);

  /** One thing at a time: a click meanwhile does nothing. */
  const run = async (work: () => Promise<unknown>) => {
    if (isWorking.current) return;
    isWorking.current = true;
    setBusy(true);
    setActionError(undefined);
    try {
      await work();
    } catch (error) {
      setActionError({ text: failure(error) });
    }
    isWorking.current = false;
    setBusy(false);
  };

  // The polling effect depends on this function, so it has to stay the same between renders;
  // otherwise each render would restart the timer.
  const end = useCallback(
    (app: string, status: string) => {
      setPending(undefined);
      setActionError(undefined);
      if (status !== 'connected') setOutcome({ app, status });
      void load();
    },
    [load],
  );

  useEffect(() => {
    // While an action runs nothing is asked. Afterwards the effect starts over with the first,
    // shorter wait.
    if (!pending || isBusy) return;
    const { app, link } = pending;
    let isOver = false;
    let timer = setTimeout(() => void poll(), POLL.first);
    const poll = async () => {
      let pause = POLL.next;
      try {
        const status = readText(await code.call('apps.status', { directory: folder, id: app, attempt: link.id }));
        // Clearing the timer can't stop a call that is already under way, so its answer is checked
        // as well.
        if (isOver) return;
        if (status !== 'connecting') return end(app, status);
      } catch (error) {
        if (isOver) return;
        // The expiry counts only when asking fails; as long as the host answers, its status
        // decides. Before the expiry, a failure is shown and asked about again after 5 seconds
        // instead of 2.
        if (Date.now() >= link.expires) return end(app, 'error');
        setActionError({ text: failure(error), app });
        pause = POLL.afterFailure;
      }
      timer = setTimeout(() => void poll(), pause);
    };
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [pending, isBusy, folder, end]);

  const openPage = (url: string) => code.call('apps.open', { directory: folder, url });
  return {
    apps,
    pending,
    outcome,
    catalogError,
    /** Of this app, else of the page on which it happened. */
    actionError,
    isLoading,
    isBusy,
    isIdle: !isBusy && !isLoading && catalogError === undefined && !pending,
    load,
    run,
    clearOutcome: () => setOutcome(undefined),
    clearActionError,
    connect: (id: string, reconnect = false) =>
      run(async () => {
        show({ id });
        setOutcome(undefined);
        const isWanted = beginConnect();
        try {
          const link = readSignInLink(await code.call('apps.connect', { directory: folder, id, reconnect }));
          if (!isWanted()) return;
          // Polling waits until the page has been opened, because isBusy stays true until then.
          setPending({ app: id, link });
          await openPage(link.url);
        } catch (error) {
          setOutcome({ app: id, status: 'error', message: failure(error) });
        }
      }),
    openAgain: () => run(async () => pending && openPage(pending.link.url)),
    cancel: () =>
      run(async () => {
        if (!pending) return;
        const { app, link } = pending;
        const status = readText(await code.call('apps.cancel', { directory: folder, id: app, attempt: link.id }));
        // If the host still says "connecting", the attempt stays pending and polling goes on.
        if (status !== 'connecting') end(app, status);
      }),
    disconnect: (id: string) =>
      run(async () => {
        await code.call('apps.disconnect', { directory: folder, id });
        setOutcome(undefined);
        show({ id });
        // Shows the app as available at once; the load that follows brings the host's own list.
        setApps((last) => last?.map((app) => (app.id === id ? disconnected(app) : app)));
        void load();
      }),
  };
}

export type AppConnection = ReturnType<typeof useAppConnection>;

/**
 * Builds the record anew, so whatever else belonged to the connection is dropped. A field that
 * should outlast it has to be named here.
 */
function disconnected({ id, name, description, logo, noAuth }: AppRecord): AppRecord {
  return { id, name, description, logo, noAuth, status: 'available' };
}
