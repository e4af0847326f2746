import { applyViewPart, type CodeViewEvent } from '@varnok/desktop/shared/session-records';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { readPermissions } from '@varnok/shell/lib/permission-profile';
import { shareEqual } from '@varnok/shell/lib/share-equal';
import { createStore, type StoreApi } from 'zustand/vanilla';
import { latestVarnokModel, shownMessages } from '../records/messages';
import { readSessionView } from '../records/session-view';
import { conversationKey } from './current-session';

/** By conversation key. Holds only views whose messages are complete. */
type LiveViewMap = ReadonlyMap<string, CodeViewEvent>;

/** What the sidebar shows of a running or opened session. Equal marks are the same record. */
export interface SessionMark {
  title: string;
  working: boolean;
  /** A permission or an answer is asked for. */
  waits: boolean;
  /** Null when it has none yet; absent while the session isn't ready or only a part of it is known. */
  model?: string | null;
}

interface LiveViewsOptions {
  /** The conversation on screen. */
  isOpen: (key: string) => boolean;
  marked: (session: string, mark: SessionMark) => void;
  /** A session has ended its work. */
  rested: (session: string) => void;
}

/** Milliseconds from one picture of the streaming sessions to the next. Words still seem to flow. */
const PAUSE = 40;
/** The keys come first: while the user types, there is room for them between two pictures. */
const PAUSE_WHILE_TYPING = 120;
const TYPING = 500;
/** Sessions at rest beside the open one. A view has all pictures of its session, and comes again when that is opened. */
const KEPT_AT_REST = 6;

/** Takes the Code host's views in at once and shows them a little later together, however many sessions stream. */
export function createLiveViews({ isOpen, marked, rested }: LiveViewsOptions) {
  const store: StoreApi<LiveViewMap> = createStore<LiveViewMap>(() => new Map());
  /** The newest state, ahead of the store. */
  let views = new Map<string, CodeViewEvent>();
  const marks = new Map<string, SessionMark>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let shownAt = Number.NEGATIVE_INFINITY;
  let keyAt = Number.NEGATIVE_INFINITY;

  const show = () => {
    clearTimeout(timer);
    timer = undefined;
    shownAt = performance.now();
    const resting = [...views].filter(([key, { working, busy }]) => !working && !busy && !isOpen(key));
    for (const [key] of resting.slice(0, -KEPT_AT_REST)) views.delete(key);
    store.setState(new Map(views), true);
  };
  const showSoon = () => {
    const now = performance.now();
    const pause = now - keyAt < TYPING ? PAUSE_WHILE_TYPING : PAUSE;
    timer ??= setTimeout(show, Math.max(0, shownAt + pause - now));
  };

  const mark = (session: string, event: CodeViewEvent, isPart: boolean) => {
    const last = marks.get(session);
    const next = markOf(event, isPart ? last?.model : null);
    const kept = last && sameMark(last, next) ? last : next;
    marks.set(session, kept);
    if (kept !== last) marked(session, kept);
    if (last?.working && !event.working && event.view.status === 'ready') rested(session);
  };

  return {
    store,
    /** Ahead of what is shown. */
    newest: (key: string) => views.get(key),
    take(data: unknown, isPart: boolean) {
      const event = readViewEvent(data);
      if (!event) return;
      const session = event.view.session?.id;
      const key = conversationKey(event.directory, session);
      const last = views.get(key);
      const whole = isPart ? last && shareWork(last, applyViewPart(last, event)) : shareWork(last, event);
      if (whole) {
        // The newest comes last.
        views.delete(key);
        views.set(key, whole);
        showSoon();
      }
      // A part of a view that was never here tells enough for the sidebar; opening the session brings the whole.
      if (session !== undefined) mark(session, whole ?? event, !whole);
    },
    /** For whoever has just been told that a view is there. */
    show,
    /** The host has ended: nothing is known of any session. */
    clear() {
      views = new Map();
      for (const [session, last] of marks) marked(session, { title: last.title, working: false, waits: false });
      marks.clear();
      show();
    },
    /** Answers the function that ends it, and nothing else: sessions go on while another product is shown. */
    followKeys() {
      const pressed = () => {
        keyAt = performance.now();
      };
      window.addEventListener('keydown', pressed, true);
      return () => window.removeEventListener('keydown', pressed, true);
    },
  };
}

export type LiveViews = ReturnType<typeof createLiveViews>;

function readViewEvent(data: unknown): CodeViewEvent | undefined {
  if (!isPlainObject(data) || typeof data.directory !== 'string') return undefined;
  const view = readSessionView(data.view);
  if (!view) return undefined;
  const { directory, mode, permissions } = data;
  return {
    directory,
    view,
    working: data.working === true,
    busy: data.busy === true,
    mode: mode === 'plan' ? 'plan' : 'build',
    permissions: readPermissions(permissions),
  };
}

/**
 * A message comes whole for a change of one of its steps, and a session that is opened
 * again brings all its messages anew; what is equal stays the objects that are drawn.
 */
function shareWork(last: CodeViewEvent | undefined, event: CodeViewEvent): CodeViewEvent {
  if (!last) return event;
  const work = ({ view: { messages, toolProgress } }: CodeViewEvent) => ({ messages, toolProgress });
  const shared = shareEqual(work(last), work(event)) as ReturnType<typeof work>;
  return { ...event, view: { ...event.view, ...shared } };
}

function markOf({ view, working }: CodeViewEvent, known: SessionMark['model']): SessionMark {
  const model = latestVarnokModel(shownMessages(view))?.id ?? known;
  return {
    title: view.session?.title ?? '',
    working,
    waits: view.permissions.length + view.forms.length > 0,
    ...(view.status === 'ready' && { model }),
  };
}

function sameMark(a: SessionMark, b: SessionMark): boolean {
  return a.title === b.title && a.working === b.working && a.waits === b.waits && a.model === b.model;
}
