import type { BrowserTabState, PickedElement } from '@varnok/desktop/shared/desktop-records';
import { isHttpUrl } from '@varnok/desktop/shared/web-address';
import { code, desktop, failure } from '@varnok/shell/bridge';
import { baseName, dirName, fileUrlToPath } from '@varnok/shell/files/file-paths';
import { Icon } from '@varnok/shell/kit/icon';
import { IconButton } from '@varnok/shell/kit/icon-button';
import { type KeyboardEvent, type MouseEvent, useContext, useEffect, useRef, useState } from 'react';
import { focusComposer } from '../composer/dock-place';
import { PageKeyboard } from '../files/page-keyboard';
import type { BrowserComment } from '../send/comment-text';
import { isCovered } from '../workspace/covering';
import type { SidePanelTab } from '../workspace/panel-tabs';
import { useBrowserPlacement } from './browser-placement';
import { ElementComment } from './element-comment';
import './browser-tab.css';

interface BrowserTabProps {
  tab: Extract<SidePanelTab, { kind: 'browser' }>;
  folder: string;
  active: boolean;
  /** Keeps a comment for the next message. */
  comment: (comment: BrowserComment) => void;
}

const TOGETHER_MS = 50;

/** What is being commented on, by tab: the user may look at another product meanwhile. */
const commented = new Map<string, PickedElement>();

/** By tab, when its page was seen last. While another product is shown, it lives on, but nobody watches its files. */
const leftAt = new Map<string, number>();

/** A page of the project is what its files say now, as in the editor beside it. */
function useFreshPage(id: string, state: BrowserTabState | undefined, isPicking: boolean) {
  const [isStale, setStale] = useState(false);
  const isLocal = state?.url.startsWith('file:') === true;
  const files = isLocal ? [...new Set([state.url, ...state.files].map(fileUrlToPath))].join('\n') : '';
  useEffect(() => {
    if (!files) return;
    let timer: number | undefined;
    // An agent may change page and style together.
    const changed = () => {
      clearTimeout(timer);
      timer = window.setTimeout(() => setStale(true), TOGETHER_MS);
    };
    const paths = files.split('\n');
    const stops = paths.map((file) => desktop.files.watch(file, changed));
    const left = leftAt.get(id) ?? Infinity;
    leftAt.delete(id);
    const compare = async (file: string) => (await desktop.files.info(file)).modified > left && changed();
    if (left < Infinity) for (const file of paths) void compare(file).catch(() => undefined);
    return () => {
      clearTimeout(timer);
      for (const stop of stops) stop();
    };
  }, [id, files]);
  useEffect(() => () => void leftAt.set(id, Date.now()), [id]);
  useEffect(() => {
    // A new page would not know that an element is being chosen.
    if (!isStale || isPicking) return;
    setStale(false);
    void desktop.browser.action(id, 'reload').catch(() => undefined);
  }, [id, isStale, isPicking]);
}

/** A web page beside the conversation. It lives in the shell until its tab is closed; here is its place. */
export function BrowserTab({ tab, folder, active, comment }: BrowserTabProps) {
  const { id, url, state } = tab;
  const area = useRef<HTMLDivElement>(null);
  const commentButton = useRef<HTMLButtonElement>(null);
  const [problem, setProblem] = useState<string>();
  const [isPicking, setPicking] = useState(false);
  const [picked, showPicked] = useState(() => commented.get(id));
  const setPicked = (element: PickedElement | undefined) => {
    if (element) commented.set(id, element);
    else commented.delete(id);
    showPicked(element);
  };
  const [session, forget] = useAgentSession(id);
  const error = problem ?? state?.error;
  const download = state?.download;
  const fail = (reason: unknown) => setProblem(failure(reason));

  const opened = useRef<Promise<unknown>>(undefined);
  // Opening one that lives already only tells its state once more.
  useEffect(() => {
    opened.current = desktop.browser.open(id, url, folder).catch(fail);
    // oxlint-disable-next-line react/exhaustive-deps -- the first address only; later ones are the page's own
  }, [id, folder]);
  const takesKeyboard = useContext(PageKeyboard);
  useEffect(() => {
    if (!active) return;
    let isLeft = false;
    void opened.current?.then(() => {
      if (isLeft || !takesKeyboard()) return;
      const comment = area.current?.parentElement?.querySelector<HTMLElement>('.comment-form textarea');
      if (comment) comment.focus({ preventScroll: true });
      else void desktop.browser.action(id, 'focus').catch(() => undefined);
    });
    return () => {
      isLeft = true;
    };
  }, [id, active, takesKeyboard]);
  // Else the page would go on taking every click for a choice, also when the user comes back.
  useEffect(() => {
    if (!isPicking) return;
    return () => void desktop.browser.cancelPick(id).catch(() => undefined);
  }, [id, isPicking]);
  useFreshPage(id, state, isPicking);
  useBrowserPlacement(id, area, active, [isPicking, picked, problem, state?.error, download?.name, session]);

  const act = (action: Parameters<typeof desktop.browser.action>[1]) =>
    void desktop.browser.action(id, action).catch(fail);
  /** Whoever clicks goes on in the page; the keys stay on their button. */
  const steer = (action: 'back' | 'forward' | 'reload' | 'stop') => (event: MouseEvent) => {
    act(action);
    if (event.detail > 0) act('focus');
  };
  const go = (address: string) => {
    setProblem(undefined);
    desktop.browser.go(id, address).catch(fail);
  };
  const pick = () => {
    if (isPicking) return setPicking(false);
    setPicked(undefined);
    setPicking(true);
    desktop.browser
      .pick(id)
      .then((element) => setPicked(element ?? undefined), fail)
      .finally(() => setPicking(false));
  };
  const submit = (text: string) => {
    if (!picked) return;
    const { width: _width, height: _height, image, ...element } = picked;
    comment({ id: crypto.randomUUID(), ...element, comment: text, image });
    setPicked(undefined);
    // The form goes, and the user goes on with the message.
    if (!isCovered()) focusComposer();
  };
  const cancel = () => {
    setPicked(undefined);
    commentButton.current?.focus();
  };

  return (
    <>
      <div className="panel-tools address-bar">
        <IconButton icon="chevron-left" label="Back" disabled={!state?.back} onClick={steer('back')} />
        <IconButton icon="chevron-right" label="Forward" disabled={!state?.forward} onClick={steer('forward')} />
        {state?.loading ? (
          <IconButton icon="x" label="Stop" tooltip="Stop loading" onClick={steer('stop')} />
        ) : (
          <IconButton icon="refresh-cw" label="Reload" onClick={steer('reload')} />
        )}
        <AddressField shown={state?.url || url} go={go} />
        <IconButton
          ref={commentButton}
          icon="message-circle-plus"
          label="Comment on the page"
          tooltip="Comment on an element"
          pressed={isPicking || picked !== undefined}
          onClick={pick}
        />
        <IconButton
          icon="external-link"
          label="Open in your browser"
          disabled={!isHttpUrl(state?.url ?? '')}
          onClick={() => act('external')}
        />
      </div>
      {error && (
        <p className="browser-row failed" role="alert">
          <Icon name="circle-alert" size={14} />
          <span>{error}</span>
          {state?.error && (
            <button type="button" className="button low" onClick={steer('reload')}>
              Reload
            </button>
          )}
        </p>
      )}
      <div ref={area} className="web-area">
        <div className="web-view" data-view={id} />
      </div>
      {download && (
        <p className="browser-row" role="status">
          <Icon name={download.path ? 'circle-check' : 'circle-alert'} size={14} />
          <span data-tooltip={download.path}>
            {download.path
              ? `${download.name} was saved in ${baseName(dirName(download.path))}`
              : `${download.name} could not be saved`}
          </span>
        </p>
      )}
      {isPicking && (
        <p className="browser-row" role="status">
          <Icon name="mouse-pointer-click" size={14} />
          <span>Click an element to comment on it. Esc cancels.</span>
        </p>
      )}
      {session && (
        <p className="browser-row" role="status">
          <span className="spinner" aria-hidden="true" />
          <span>Varnok is using this page</span>
          <button
            type="button"
            className="button low"
            onClick={() => void code.call('session.interrupt', { directory: folder, session }).then(forget, () => {})}
          >
            Stop
          </button>
        </p>
      )}
      {picked && <ElementComment picked={picked} submit={submit} cancel={cancel} />}
    </>
  );
}

/** Follows the page unless the user is writing in it. */
function AddressField({ shown, go }: { shown: string; go: (address: string) => void }) {
  const [typed, setTyped] = useState<string>();
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing) return;
    const { currentTarget: field } = event;
    if (event.key === 'Enter') go(field.value);
    else if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    field.blur();
  };
  return (
    <input
      className="address"
      aria-label="Address"
      spellCheck={false}
      value={typed ?? shown}
      onChange={(event) => setTyped(event.target.value)}
      onFocus={(event) => {
        setTyped(shown);
        event.target.select();
      }}
      onBlur={() => setTyped(undefined)}
      onKeyDown={onKeyDown}
    />
  );
}

/** After its last step the agent is likely to take another. */
const REST_MS = 2500;

/** The session whose agent uses the page now; forgotten once it was stopped, though a last step may still wait. */
function useAgentSession(id: string): [session: string | undefined, forget: () => void] {
  const [session, setSession] = useState<string>();
  useEffect(() => {
    const timers = new Map<string, number>();
    const stop = desktop.browser.onAgent((event) => {
      if (event.id !== id || !event.session) return;
      clearTimeout(timers.get(event.session));
      if (event.busy) return setSession(event.session);
      const end = () => setSession((last) => (last === event.session ? undefined : last));
      timers.set(event.session, window.setTimeout(end, REST_MS));
    });
    return () => {
      stop();
      for (const timer of timers.values()) clearTimeout(timer);
      setSession(undefined);
    };
  }, [id]);
  return [session, () => setSession(undefined)];
}
