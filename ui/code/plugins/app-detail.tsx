import type { AppCapabilities, AppRecord } from '@varnok/desktop/shared/code-records';
import { Icon, type IconName } from '@varnok/shell/kit/icon';
import { LoadingSignal, Skeleton } from '@varnok/shell/kit/loading';
import { type ReactNode, useEffect, useRef } from 'react';
import { AppHero } from './app-hero';
import { Retry } from './skill-rows';
import type { AppConnection } from './use-app-connection';

interface AppDetailProps {
  app: AppRecord;
  /** Shows the account, and how to leave it. */
  isManaged: boolean;
  manage: () => void;
  connection: AppConnection;
  capabilities: AppCapabilities | 'unavailable' | undefined;
  reloadCapabilities: () => void;
  startSession: (app: { id: string; name: string }) => Promise<unknown>;
}

/** One app: what it is for, what Code can do with it, and the way in. */
export function AppDetail(props: AppDetailProps) {
  const { app, isManaged, connection, capabilities, reloadCapabilities } = props;
  const { actionError, catalogError, load, pending, outcome, isIdle } = connection;
  const sections = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The button that was pressed is gone; the next step has another one.
    if (document.activeElement !== document.body) return;
    sections.current?.querySelector<HTMLElement>('.buttons > :enabled')?.focus({ preventScroll: true });
  }, [pending, outcome, isIdle]);
  return (
    <div className="sections" ref={sections}>
      <AppHero app={app} capabilities={capabilities} isWaiting={pending?.app === app.id}>
        <AppState {...props} />
      </AppHero>
      {actionError && (actionError.app ?? app.id) === app.id && (
        <div className="alert" role="alert">
          <Icon name="triangle-alert" />
          <p>{actionError.text}</p>
        </div>
      )}
      {catalogError !== undefined && <Retry text={catalogError} retry={() => void load()} />}
      <section aria-busy={!capabilities}>
        <h2>What Code can do</h2>
        <Actions capabilities={capabilities} retry={reloadCapabilities} />
      </section>
      {isManaged ? (
        <Account app={app} connection={connection} />
      ) : (
        <Access app={app} capabilities={capabilities === 'unavailable' ? null : capabilities} />
      )}
    </div>
  );
}

/** Left in the hero: where the connection stands, and what can be done about it. */
function AppState({ app, isManaged, manage, connection, startSession }: AppDetailProps) {
  const { pending, outcome, isIdle, isBusy, connect, openAgain, cancel, run, clearOutcome } = connection;
  const isConnected = app.status === 'connected';
  const use = (
    <button
      type="button"
      className={`button ${isConnected || app.noAuth ? 'primary' : ''}`}
      disabled={!isIdle}
      onClick={() => void run(() => startSession({ id: app.id, name: app.name }))}
    >
      Use in a new session
    </button>
  );

  if (pending?.app === app.id) {
    return (
      <>
        <p>{app.description}</p>
        <p className="buttons">
          <button
            type="button"
            className="button"
            aria-label={`Open ${app.name} sign-in again`}
            disabled={isBusy}
            onClick={() => void openAgain()}
          >
            <LoadingSignal />
            <span role="status">Waiting for {app.name}…</span>
            <small>Open again</small>
          </button>
          <button type="button" className="button quiet" disabled={isBusy} onClick={() => void cancel()}>
            Cancel
          </button>
        </p>
      </>
    );
  }
  if (outcome?.app === app.id) {
    return (
      <>
        <div className="outcome" role="alert" data-failed={outcome.status === 'error' ? '' : undefined}>
          <Icon name="circle-alert" />
          <p>
            <strong>
              {app.name} wasn’t {isConnected ? 'reconnected' : 'connected'}
            </strong>
            {outcome.message ??
              (outcome.status === 'error'
                ? 'Something went wrong while connecting.'
                : 'Sign-in was cancelled or access was denied.')}
          </p>
        </div>
        <p className="buttons">
          <button
            type="button"
            className="button primary"
            disabled={!isIdle}
            onClick={() => void connect(app.id, isConnected)}
          >
            Try again
          </button>
          {isConnected && (
            <button
              type="button"
              className="button"
              onClick={() => {
                clearOutcome();
                manage();
              }}
            >
              Manage
            </button>
          )}
        </p>
      </>
    );
  }
  if (isConnected) {
    return (
      <>
        {app.accountLabel && <p>{app.accountLabel}</p>}
        <p className="buttons">
          {use}
          {!isManaged && (
            <button type="button" className="button" onClick={manage}>
              Manage
            </button>
          )}
        </p>
      </>
    );
  }
  const needsAttention = app.status === 'needs_attention';
  return (
    <>
      <p>{app.description}</p>
      <p className="buttons">
        {app.noAuth ? (
          use
        ) : (
          <button
            type="button"
            className="button primary"
            disabled={!isIdle}
            onClick={() => void connect(app.id, needsAttention)}
          >
            {needsAttention ? 'Reconnect' : app.status === 'connecting' ? 'Continue sign-in' : 'Install'}
          </button>
        )}
      </p>
    </>
  );
}

function Actions({ capabilities, retry }: { capabilities: AppDetailProps['capabilities']; retry: () => void }) {
  if (capabilities === 'unavailable') return <Retry text="Couldn’t load actions." retry={retry} />;
  if (!capabilities) return <Skeleton label="Loading app actions" rows={3} />;
  if (capabilities.count === 0) return <p className="none">No actions available.</p>;
  return (
    <ul className="facts">
      {capabilities.examples.map(({ title, description, write }) => (
        <li key={title}>
          <Icon name={write ? 'pencil' : /\b(?:find|search)/i.test(title) ? 'search' : 'file-text'} />
          <span>
            <strong>{title}</strong>
            {description && <small>{description}</small>}
          </span>
          <em>{write ? 'Change' : 'Read'}</em>
        </li>
      ))}
      <li>
        <Icon name="list" />
        <span>Available actions</span>
        <em>{capabilities.count.toLocaleString('en')}</em>
      </li>
    </ul>
  );
}

function Account({ app, connection }: { app: AppRecord; connection: AppConnection }) {
  const { isIdle, connect, disconnect } = connection;
  const since = new Date(app.connectedAt ?? Number.NaN);
  return (
    <section>
      <h2>Account</h2>
      <ul className="facts">
        {app.accountLabel && <AccessRow icon="circle-user-round" label="Account" value={app.accountLabel} />}
        {!Number.isNaN(since.getTime()) && (
          <AccessRow
            icon="calendar"
            label="Connected"
            value={since.toLocaleDateString('en', { dateStyle: 'medium' })}
          />
        )}
      </ul>
      <p className="buttons">
        <button type="button" className="button" disabled={!isIdle} onClick={() => void connect(app.id, true)}>
          Reconnect
        </button>
        <button type="button" className="button danger" disabled={!isIdle} onClick={() => void disconnect(app.id)}>
          Disconnect
        </button>
      </p>
    </section>
  );
}

/** `capabilities` is absent while they load, and null when they can't be had. */
function Access({ app, capabilities }: { app: AppRecord; capabilities: AppCapabilities | null | undefined }) {
  return (
    <section aria-busy={capabilities === undefined}>
      <h2>Access</h2>
      <ul className="facts">
        {capabilities === undefined && (
          <AccessRow icon="eye" label="Permissions" value={<span className="placeholder" />} />
        )}
        {capabilities && capabilities.count > 0 && (
          <AccessRow icon="eye" label="Permissions" value={permissionText(capabilities)} />
        )}
        {capabilities?.canWrite && <AccessRow icon="shield-check" label="Changes in Build" value="Code asks first" />}
        <AccessRow icon="panels-top-left" label="Scope" value="Selected Code sessions" />
        <AccessRow icon="globe" label="Sign-in" value={app.noAuth ? 'No account required' : 'In your browser'} />
      </ul>
    </section>
  );
}

function permissionText({ canRead, canWrite }: AppCapabilities): string {
  if (!canWrite) return 'Read only';
  return canRead ? 'Read and change' : 'Change';
}

function AccessRow({ icon, label, value }: { icon: IconName; label: string; value: ReactNode }) {
  return (
    <li>
      <Icon name={icon} />
      <span>{label}</span>
      <em>{value}</em>
    </li>
  );
}
