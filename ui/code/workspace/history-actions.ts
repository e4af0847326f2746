import type { RestoreDraft } from '@varnok/desktop/shared/code-records';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { code, failure } from '@varnok/shell/bridge';
import { withEntry } from '@varnok/shell/lib/with-entry';
import type { PendingRestore } from '../composer/composer-dock';
import { draftOf } from '../drafts/drafts';
import type { Conversations } from './conversations';
import { conversationKey, currentPlace } from './current-session';
import { readRestoreDraft } from './host-records';
import type { LiveViews } from './live-views';
import type { SideQuestion } from './panel-tabs';
import type { PanelActions } from './panels';
import type { ModelChoices } from './session-models';
import type { WorkspaceState, WorkspaceStore } from './workspace-state';

interface HistoryOptions {
  store: WorkspaceStore;
  views: LiveViews;
  conversations: Conversations;
  models: Pick<ModelChoices, 'copy'>;
  panels: Pick<PanelActions, 'changeQuestions'>;
}

type DraftPlace = Pick<ReturnType<typeof currentPlace>, 'key' | 'draftKey'>;

/** A message that was taken back, as it went into the composer. */
interface TakenBack {
  draftKey: string;
  draft: RestoreDraft;
  /** The one whose place it took there. */
  before: TakenBack | undefined;
}

const NO_TASK = 'There is no task here yet.';

/** Stepping back through a session, and what was said goes back into the composer. */
export function createHistoryActions({ store, views, conversations, models, panels }: HistoryOptions) {
  const { run, notify } = store;
  /** The last one of each conversation, by its key. */
  const takenBack = new Map<string, TakenBack>();
  let stamp = 0;

  const current = () => {
    const state = store.getState();
    const { folder, key, draftKey } = currentPlace(state);
    return { directory: folder, session: state.active.session, key, draftKey };
  };

  /** The task that steps go back and forth in; nothing without a folder. */
  const taskAt = ({ directory, session }: ReturnType<typeof current>) => {
    if (!directory) return undefined;
    if (!session) throw new Error(NO_TASK);
    return { directory, session };
  };

  /** Loads a draft into the composer. */
  const restoreDraft = (
    draftKey: string,
    draft: RestoreDraft,
    how: Pick<PendingRestore, 'instead' | 'isAdded'> = {},
  ) => {
    stamp += 1;
    const n = stamp;
    const onRestore = () => {
      const isOurs = store.getState().restores.get(draftKey)?.n === n;
      if (isOurs) store.setState(({ restores }) => ({ restores: withEntry(restores, draftKey, undefined) }));
    };
    store.setState(({ restores }) => ({
      restores: withEntry(restores, draftKey, { ...draft, n, onRestore, ...how }),
    }));
  };

  /** The last message that was taken back, while it stands in the composer as it was. */
  const standing = ({ key, draftKey }: DraftPlace) => {
    const last = takenBack.get(key);
    return last?.draftKey === draftKey && draftOf(draftKey).holds(last.draft) ? last : undefined;
  };

  /** What is being written must not be replaced. A message that was taken back may: redo brings it back. */
  const mayReplaceDraft = (place: DraftPlace) => {
    const draft = draftOf(place.draftKey);
    // Refused, it comes back to the draft.
    if (draft.outline.getState().isSending) {
      notify('Your message is still being sent.');
      return false;
    }
    const mayReplace = draft.isEmpty() || standing(place) !== undefined;
    if (!mayReplace) notify('Send or clear your draft first.');
    return mayReplace;
  };

  /** What was taken back is told of, and its message goes into the composer. */
  const giveBack = (place: DraftPlace, draft: RestoreDraft, rewound?: WorkspaceState['rewound']) => {
    const { key, draftKey } = place;
    if (draft.notice) notify(draft.notice);
    store.setState((now) => ({ rewound, keptIn: withEntry(now.keptIn, key, draft.keptIn) }));
    takenBack.set(key, { draftKey, draft, before: standing(place) });
    restoreDraft(draftKey, draft);
  };

  /** One undo, redo or rewind at a time for each conversation; nothing when another one runs. */
  const exclusive = async (key: string, label: string, request: () => Promise<unknown>) => {
    if (store.getState().rewinding.has(key)) return undefined;
    const setLabel = (value: string | undefined) =>
      store.setState(({ rewinding }) => ({ rewinding: withEntry(rewinding, key, value) }));
    setLabel(label);
    try {
      return await request();
    } finally {
      setLabel(undefined);
    }
  };

  /** Brings the last task back, also one that a rewind has hidden. */
  const redo = () =>
    run(async () => {
      const place = current();
      const { key } = place;
      const task = taskAt(place);
      if (!task) return;
      const isDone = await exclusive(key, 'Redoing last task', async () => {
        await code.call('session.redo', task);
        return true;
      });
      if (!isDone) return;
      store.setState(({ keptIn }) => ({ rewound: undefined, keptIn: withEntry(keptIn, key, undefined) }));
      const back = takenBack.get(key);
      if (!back) return;
      const { before } = back;
      if (before) takenBack.set(key, before);
      else takenBack.delete(key);
      // Its message is in the thread again. What was typed since is the user's and stays.
      restoreDraft(back.draftKey, before?.draft ?? { text: '' }, { instead: back.draft });
    });

  return {
    restoreDraft,
    undo: () =>
      run(async () => {
        const place = current();
        const task = taskAt(place);
        if (!task || !mayReplaceDraft(place)) return;
        const answer = await exclusive(place.key, 'Undoing last task', () => code.call('session.undo', task));
        const draft = readRestoreDraft(answer);
        if (draft) giveBack(place, draft);
      }),
    redo,
    rewind: (message: string) =>
      run(async () => {
        const place = current();
        const { key } = place;
        const task = taskAt(place);
        if (!task || !mayReplaceDraft(place)) return;
        const prepared: unknown = await code.call('session.prepareRevert', { ...task, id: message });
        if (!isPlainObject(prepared)) return;
        // Until here the user could go on writing.
        if (!mayReplaceDraft(place)) return;
        const answer = await exclusive(key, 'Reverting to this message', () =>
          code.call('session.revert', { ...task, id: String(prepared.id) }),
        );
        const draft = readRestoreDraft(answer);
        const planned = Array.isArray(prepared.files) ? prepared.files.length : 0;
        if (draft) giveBack(place, draft, { key, files: draft.restored ?? planned });
      }),
    fork: (message: string) =>
      run(async () => {
        const place = current();
        const { draftKey } = place;
        const task = taskAt(place);
        if (!task || !mayReplaceDraft(place)) return;
        const { active } = store.getState();
        const answer: unknown = await code.call('session.fork', { ...task, id: message });
        const forked = isPlainObject(answer) && typeof answer.session === 'string' ? answer.session : undefined;
        if (forked !== undefined) models.copy(task.session, forked);
        if (forked !== undefined && store.getState().active === active) {
          conversations.setActive({ ...active, folder: task.directory, session: forked });
        }
        const draft = readRestoreDraft(answer);
        if (draft) restoreDraft(forked ?? draftKey, draft);
        conversations.refreshQuietly();
      }),
    resume: (session: string) =>
      run(async () => {
        const { directory } = current();
        if (directory) await code.call('session.retry', { directory, session });
      }),
    /** Asks beside the task, or once more what `failed`. A failure shows in place of the answer. */
    async ask(question: string, failed?: SideQuestion) {
      const { directory, session } = current();
      if (!directory) return;
      const asked: SideQuestion = {
        question,
        session: views.newest(conversationKey(directory, session))?.view.session?.id,
      };
      const put = (next: SideQuestion, last: SideQuestion) =>
        panels.changeQuestions(directory, (all) => all.map((item) => (item === last ? next : item)));
      if (failed) put(asked, failed);
      else panels.changeQuestions(directory, (all) => [...all, asked]);
      const request = session
        ? code.call('session.aside', { directory, session, question })
        : Promise.reject(new Error(NO_TASK));
      const answered = await request.then(
        (answer) => ({ ...asked, answer: String(answer) }),
        (error: unknown) => ({ ...asked, answer: failure(error), failed: true }),
      );
      put(answered, asked);
    },
  };
}

export type HistoryActions = ReturnType<typeof createHistoryActions>;
