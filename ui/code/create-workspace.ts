import type { CodeNewsName } from '@varnok/desktop/shared/code-protocol';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { code } from '@varnok/shell/bridge';
import { watch } from '@varnok/shell/lib/watch';
import { requestWeeklyUsage } from '@varnok/shell/lib/weekly-usage';
import { withEntry } from '@varnok/shell/lib/with-entry';
import { storedModelChoice } from '@varnok/shell/models/model-choice';
import type { Bookmark } from '@varnok/shell/thread/left-place';
import { draftOf } from './drafts/drafts';
import { createPreparedSessions } from './send/prepared-sessions';
import { createSending } from './send/send-message';
import { followAppshots } from './send/take-appshots';
import { createConversations } from './workspace/conversations';
import { currentPlace } from './workspace/current-session';
import { createExpandedCanvas } from './workspace/expanded-canvas';
import { createHistoryActions } from './workspace/history-actions';
import { readQueuedSends, readTexts } from './workspace/host-records';
import { createLiveViews } from './workspace/live-views';
import { followPanelEvents, followShellTabs } from './workspace/panel-events';
import { createPanels } from './workspace/panels';
import { createProjects } from './workspace/projects';
import { reopenAtStart } from './workspace/reopen-at-start';
import { createModelChoices } from './workspace/session-models';
import { readStoredPanels } from './workspace/stored-panels';
import { createTerminals } from './workspace/terminals';
import { createWorkspaceStore } from './workspace/workspace-state';
import { storeActiveConversation } from './workspace/workspace-storage';

/** Others may have changed the list of conversations. */
const REFRESH_EVERY = 15_000;

/**
 * The state of the Code workspace with all that changes it. It lives as long as the page and
 * hears the host all the time, so that it is up to date whenever it is shown.
 */
export function createWorkspace() {
  const store = createWorkspaceStore(readStoredPanels());
  /** The present visit; nothing while another product is shown. */
  let visit: object | undefined;
  const views = createLiveViews({
    isOpen: (key) => currentPlace(store.getState()).key === key,
    marked(session, mark) {
      store.setState(({ marks }) => ({ marks: withEntry(marks, session, mark) }));
      // Also a command or a task that is resumed ends the time in which a rewind can be undone.
      if (mark.working && store.getState().rewound?.key === session) store.setState({ rewound: undefined });
    },
    rested() {
      if (!visit) return;
      refreshUsage();
      conversations.refreshQuietly();
    },
  });
  const projects = createProjects(store);
  const models = createModelChoices(store);
  const panels = createPanels(store);
  const terminals = createTerminals(store, panels);
  const canvas = createExpandedCanvas(store, views.store);
  const conversations = createConversations({
    store,
    projects,
    models,
    showViews: views.show,
    uncover: panels.uncover,
    forgetQuestions: panels.forgetQuestions,
  });
  const currentDraft = () => draftOf(currentPlace(store.getState()).draftKey);
  const history = createHistoryActions({ store, views, conversations, models, panels });
  const sending = createSending({
    store,
    views,
    projects,
    conversations,
    models,
    canvas,
    isShown: () => visit !== undefined,
  });
  const bookmark: Bookmark = { place: undefined };
  const prepared = createPreparedSessions({ store, conversations, history });

  const refreshUsage = () => {
    void requestWeeklyUsage().then(
      (usage) => store.setState({ usage }),
      () => undefined,
    );
  };
  /** What waits and what is new, as the host keeps it. */
  const refreshMarks = async () => {
    const answer: unknown = await code.call('conversations.views').catch(() => undefined);
    if (isPlainObject(answer)) {
      store.setState({ queued: readQueuedSends(answer.queued), unread: readTexts(answer.unread) });
    }
  };
  const tellVisible = () => {
    const state = store.getState();
    const { folder } = currentPlace(state);
    const session = folder && !state.page ? (state.active.session ?? undefined) : undefined;
    void code.call('conversations.visible', { directory: folder, session }).catch(() => undefined);
  };

  const events: Partial<Record<CodeNewsName, (data: unknown) => void>> = {
    view: (data) => views.take(data, false),
    'view.part': (data) => views.take(data, true),
    conversationQueue: (data) => store.setState({ queued: readQueuedSends(data) }),
    conversationUnread: (data) => store.setState({ unread: readTexts(data) }),
    focus(data) {
      if (!isPlainObject(data)) return;
      const { directory, id } = data;
      if (typeof directory === 'string' && typeof id === 'string') void conversations.open(directory, id);
    },
    // The host has ended. The next request starts it, and opening the folder again brings its views.
    stopped() {
      views.clear();
      store.setState({ projects: new Map() });
      if (!visit) return;
      // Else the new host would take what ends on screen for news.
      tellVisible();
      void refreshMarks();
    },
  };

  code.onEvent((name, data) => events[name]?.(data));
  watch(store, ({ active }) => active, storeActiveConversation);
  models.follow();
  panels.follow();
  terminals.follow();
  followShellTabs({ store, views, panels });

  /** Goes on where the user left off. */
  const comeBack = () => {
    const own = visit;
    void reopenAtStart({ store, projects, conversations, isOver: () => visit !== own });
  };
  /** After a start that failed, once more. */
  const reopen = () => {
    store.setState({ starting: true, notice: undefined });
    comeBack();
  };

  /** Begins a visit, and answers the function that ends it. */
  const start = () => {
    visit = {};
    const refresh = () => {
      refreshUsage();
      conversations.refreshQuietly();
    };
    const timer = setInterval(conversations.refreshQuietly, REFRESH_EVERY);
    window.addEventListener('focus', refresh);
    const showPlace = () => {
      if (!store.getState().starting) tellVisible();
    };
    const stops = [
      canvas.follow(),
      projects.followCurrent(),
      views.followKeys(),
      sending.followViews(),
      followAppshots({ store, views, conversations, currentDraft }),
      followPanelEvents({ store, views, panels }),
      watch(
        store,
        (state) => [state.starting, currentPlace(state).folder, state.active.session, state.page],
        showPlace,
      ),
    ];
    // The settings may have another one now.
    store.setState({ model: storedModelChoice() });
    showPlace();
    refreshUsage();
    void refreshMarks();
    comeBack();
    return () => {
      visit = undefined;
      clearInterval(timer);
      window.removeEventListener('focus', refresh);
      stops.forEach((stop) => stop());
      // It was read. What is there at the next visit came meanwhile.
      store.setState({ notice: undefined });
      void code.call('conversations.visible', {}).catch(() => undefined);
    };
  };

  return {
    store,
    views,
    projects,
    conversations,
    models,
    history,
    sending,
    currentDraft,
    prepared,
    panels,
    terminals,
    canvas,
    bookmark,
    reopen,
    start,
  };
}

export type Workspace = ReturnType<typeof createWorkspace>;
