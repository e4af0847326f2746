import type { AppCapabilities, AppRecord } from '@varnok/desktop/shared/code-records';
import { code } from '@varnok/shell/bridge';
import { Icon } from '@varnok/shell/kit/icon';
import { Skeleton } from '@varnok/shell/kit/loading';
import { useNearEnd } from '@varnok/shell/lib/use-near-end';
import { useEffect, useRef, useState } from 'react';
import { AppMark } from '../apps/app-mark';
import { AppDetail } from './app-detail';
import { AppHero, accentStyle, useAppAccent } from './app-hero';
import { readCapabilities } from './plugin-records';
import { APPS_UNAVAILABLE_TEXT, type AppConnection, useAppConnection } from './use-app-connection';

/** Tiles drawn at once; more come near the end. */
const APPS_PAGE_SIZE = 32;

export interface OpenApp {
  id: string;
  manage?: boolean;
}

interface AppsTabProps {
  folder: string;
  query: string;
  /** The app in front, else the list. */
  detail: OpenApp | undefined;
  setDetail: (detail: OpenApp) => void;
  startSession: (app: { id: string; name: string }) => Promise<unknown>;
  /** Signs in again without being asked here: a step has failed for it. */
  reconnects: boolean;
  onReconnectStarted: () => void;
}

/** The apps that agents may use for the user. */
export function AppsTab(props: AppsTabProps) {
  const { folder, query, detail, setDetail, startSession, reconnects, onReconnectStarted } = props;
  const connection = useAppConnection(folder, setDetail);
  const { apps, isIdle, connect, pending, catalogError, clearActionError } = connection;
  const opened = detail && apps?.find(({ id }) => id === detail.id);
  useEffect(clearActionError, [detail?.id, clearActionError]);

  const isTakenUp = useRef(false);
  useEffect(() => {
    if (!reconnects || isTakenUp.current || !apps || !isIdle) return;
    isTakenUp.current = true;
    onReconnectStarted();
    if (opened) void connect(opened.id, true);
  });

  const lists = apps && sortApps(apps, query, pending?.app, catalogError !== undefined);
  const shownApp = opened ?? lists?.featured;
  const [capabilities, reloadCapabilities] = useCapabilities(folder, shownApp?.id);

  return (
    <>
      {opened && (
        <AppDetail
          app={opened}
          isManaged={detail?.manage === true}
          manage={() => setDetail({ id: opened.id, manage: true })}
          connection={connection}
          capabilities={capabilities}
          reloadCapabilities={reloadCapabilities}
          startSession={startSession}
        />
      )}
      {/* The way back leads to the button that led away. */}
      <div hidden={opened !== undefined}>
        <AppLists query={query} lists={lists} connection={connection} capabilities={capabilities} open={setDetail} />
      </div>
    </>
  );
}

interface FoundCapabilities {
  id: string;
  data: AppCapabilities | 'unavailable';
}

/** Those of the app that was shown last. */
let lastFound: FoundCapabilities | undefined;

function useCapabilities(folder: string, app: string | undefined) {
  const [found, setFound] = useState(lastFound);
  useEffect(() => void (lastFound = found), [found]);
  const [attempt, setAttempt] = useState(0);
  useEffect(() => {
    if (app === undefined) return;
    let isWanted = true;
    void code
      .call('apps.capabilities', { directory: folder, id: app })
      .then(readCapabilities)
      .catch(() => 'unavailable' as const)
      .then((data) => isWanted && setFound({ id: app, data }));
    return () => {
      isWanted = false;
    };
  }, [folder, app, attempt]);
  const reload = () => {
    setFound(undefined);
    setAttempt((last) => last + 1);
  };
  return [found?.id === app ? found?.data : undefined, reload] as const;
}

interface SortedApps {
  featured: AppRecord | undefined;
  own: readonly AppRecord[];
  others: readonly AppRecord[];
}

/** What fits a text: the user's own apps, and of the others one in front when nothing is searched. */
export function sortApps(
  apps: readonly AppRecord[],
  query: string,
  pending: string | undefined,
  hasFailed: boolean,
): SortedApps {
  const wanted = query.trim().toLowerCase();
  const found = apps.filter(({ id, name, description = '' }) =>
    `${name} ${id} ${description}`.toLowerCase().includes(wanted),
  );
  const isOwn = ({ id, status }: AppRecord) => status !== 'available' || id === pending;
  const available = found.filter((app) => !isOwn(app));
  const featured = wanted === '' && !hasFailed ? available[0] : undefined;
  return { featured, own: found.filter(isOwn), others: available.filter((app) => app !== featured) };
}

interface AppListsProps {
  query: string;
  lists: SortedApps | undefined;
  connection: AppConnection;
  capabilities: AppCapabilities | 'unavailable' | undefined;
  open: (detail: OpenApp) => void;
}

function AppLists({ query, lists, connection, capabilities, open }: AppListsProps) {
  const { catalogError, pending, isIdle, connect } = connection;
  const featured = lists?.featured;
  const isLoading = !lists && catalogError === undefined;
  return (
    <div className="sections">
      {isLoading && query.trim() === '' && (
        <Skeleton label="Loading featured app" rows={1} className="hero hero-skeleton" />
      )}
      {featured && (
        <AppHero app={featured} capabilities={capabilities}>
          <p>{featured.description}</p>
          <p className="buttons">
            {!featured.noAuth && (
              <button
                type="button"
                className="button primary"
                disabled={!isIdle}
                onClick={() => void connect(featured.id)}
              >
                Install
              </button>
            )}
            <button type="button" className="button" onClick={() => open({ id: featured.id })}>
              Details
            </button>
          </p>
        </AppHero>
      )}
      {lists && lists.own.length > 0 && (
        <section>
          <h2>Your apps</h2>
          <ul className="own-apps">
            {lists.own.map((app) => (
              <OwnApp
                key={app.id}
                app={app}
                open={() => open({ id: app.id, manage: app.id !== pending?.app && app.status !== 'connecting' })}
              />
            ))}
          </ul>
        </section>
      )}
      <Catalogue key={query} query={query} lists={lists} connection={connection} open={open} />
    </div>
  );
}

function OwnApp({ app, open }: { app: AppRecord; open: () => void }) {
  return (
    <li>
      <span className="app-tile">
        <AppMark id={app.id} logo={app.logo} />
      </span>
      <strong>{app.name}</strong>
      {app.status === 'needs_attention' ? (
        <span className="cut expired">
          <Icon name="triangle-alert" size={14} />
          Sign-in expired
        </span>
      ) : (
        <span className="cut">{app.accountLabel}</span>
      )}
      <button type="button" className="button low" aria-label={`Manage ${app.name}`} onClick={open}>
        Manage
      </button>
    </li>
  );
}

function Catalogue({ query, lists, connection, open }: Omit<AppListsProps, 'capabilities'>) {
  const [shown, setShown] = useState(APPS_PAGE_SIZE);
  const more = () => setShown((last) => last + APPS_PAGE_SIZE);
  const end = useNearEnd(more);
  const { catalogError, isLoading, load } = connection;
  const isAway = catalogError === APPS_UNAVAILABLE_TEXT;

  const alert = catalogError !== undefined && (
    <div className="alert" role="alert">
      <Icon name="triangle-alert" />
      <p>
        {!isAway && <strong>Couldn’t load apps</strong>}
        {catalogError}
      </p>
      <button type="button" className="button low" disabled={isLoading} onClick={() => void load()}>
        Try again
      </button>
    </div>
  );
  if (alert && !(isAway && lists)) {
    if (isAway) return alert;
    return (
      <section>
        <h2>Browse apps</h2>
        {alert}
      </section>
    );
  }
  if (!lists) {
    return (
      <section>
        <h2>Browse apps</h2>
        <Skeleton label="Loading apps" rows={6} className="loading-tiles" />
      </section>
    );
  }
  const { own, others, featured } = lists;
  if (query.trim() !== '' && own.length + others.length === 0) {
    return (
      <>
        {alert}
        <p className="none">No apps or skills match “{query.trim()}”</p>
      </>
    );
  }
  if (others.length === 0 && (featured || own.length > 0)) return alert || null;
  return (
    <>
      {alert}
      <section>
        <h2>Browse apps</h2>
        <div className="tiles">
          {others.slice(0, shown).map((app) => (
            <AppCatalogTile key={app.id} app={app} disabled={alert !== false} open={() => open({ id: app.id })} />
          ))}
        </div>
        {others.length > shown && (
          <button key={shown} ref={end} type="button" className="button low more" onClick={more}>
            Show more apps
          </button>
        )}
      </section>
    </>
  );
}

function AppCatalogTile({ app, disabled, open }: { app: AppRecord; disabled: boolean; open: () => void }) {
  const { accent, ask } = useAppAccent(app.logo);
  return (
    <button
      type="button"
      className="row tile"
      disabled={disabled}
      style={accentStyle(accent)}
      onPointerEnter={({ pointerType }) => pointerType !== 'touch' && ask()}
      onPointerMove={({ currentTarget, clientX, clientY }) => {
        const { left, top } = currentTarget.getBoundingClientRect();
        currentTarget.style.setProperty('--x', `${clientX - left}px`);
        currentTarget.style.setProperty('--y', `${clientY - top}px`);
      }}
      onClick={open}
    >
      <span className="app-tile">
        <AppMark id={app.id} logo={app.id === 'github' ? null : app.logo} />
      </span>
      <span>
        <strong className="cut">{app.name}</strong>
        <small>{app.description}</small>
      </span>
    </button>
  );
}
