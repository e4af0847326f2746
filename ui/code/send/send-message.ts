import type { AppIssue } from '@varnok/desktop/shared/code-records';
import type { AttachedFile, SkillRef } from '@varnok/desktop/shared/session-records';
import { code, failure } from '@varnok/shell/bridge';
import { classifyChatError } from '@varnok/shell/errors/classify';
import { chatErrorText } from '@varnok/shell/errors/error-kinds';
import type { SendMessage } from '../composer/submit';
import { segmentsToText } from '../composer/value/composer-value';
import type { SendPayload } from '../composer/value/payload';
import { messageBlocks, segmentMentions } from '../composer/value/sent-blocks';
import { isPlainObject, optionalString } from '../records/messages';
import { attachedFileLists } from '../records/text-attachments';
import type { Conversations } from '../workspace/conversations';
import { type ActiveConversation, conversationKey, currentPlace } from '../workspace/current-session';
import { readSendReply } from '../workspace/host-records';
import type { LiveViews } from '../workspace/live-views';
import type { Projects } from '../workspace/projects';
import { type WorkspaceStore, withEntry } from '../workspace/workspace-state';
import { captureParts, type DraftCaptures, pictureParts } from './message-attachments';

interface SendingOptions {
  store: WorkspaceStore;
  views: LiveViews;
  projects: Projects;
  conversations: Conversations;
  /** The session took a message with this choice of model. */
  rememberModel: (session: string | undefined, choice: Parameters<SendMessage>[1]) => void;
}

const MAX_FILES = 50;
/** How long a sent message may wait for its place in the thread. */
const PENDING_LIMIT = 15_000;

/** From the composer to a running turn, or back into the composer. */
export function createSending({ store, views, projects, conversations, rememberModel }: SendingOptions) {
  const { notify } = store;

  const setPending = (key: string, turn: { id: string; text: string } | undefined) =>
    store.setState(({ pending }) => ({ pending: withEntry(pending, key, turn) }));
  const dropPending = (key: string, id: string) => {
    if (store.getState().pending.get(key)?.id === id) setPending(key, undefined);
  };

  const sendMessage = async (
    captures: DraftCaptures,
    [payload, choice, taken, mode, id]: Parameters<SendMessage>,
  ): Promise<boolean> => {
    const before = store.getState();
    const place = currentPlace(before);
    const { session } = before.active;
    let { active: target } = before;
    const hasMovedOn = () => store.getState().active !== target;
    if (!place.folder || before.creating || before.rewinding.has(place.key)) return false;
    if (before.notice !== undefined) store.setState({ notice: undefined });

    const captured = captureParts(captures);
    const pictures = await pictureParts(taken.images, captured.images.length, payload.imageMentions);
    if (hasMovedOn()) return false;
    const message = {
      text: payload.text,
      images: [...captured.images, ...pictures.images],
      files: [
        ...payload.files,
        ...captured.files,
        ...pictures.files,
        ...attachedFileLists([...taken.documents, ...payload.documents]),
      ],
      skills: payload.skills,
      ...(payload.computer && { computer: true }),
    };
    if (message.files.length > MAX_FILES) {
      notify('Too many attachments. Remove a file or split the message.');
      return false;
    }

    let directory = place.folder;
    let { key } = place;
    if (mode === 'worktree') {
      const answer = await code.call('project.worktree', {
        directory,
        session,
        files: message.files,
        skills: message.skills,
      });
      const worktree = readWorktree(answer);
      Object.assign(message, { files: worktree.files, skills: worktree.skills });
      if (!hasMovedOn()) {
        target = {
          folder: worktree.directory,
          session,
          project: worktree.project,
          ...(session === null && { draftFrom: place.draftKey }),
        };
        conversations.setActive(target);
      }
      ({ directory } = worktree);
      key = conversationKey(directory, session);
      await projects.openProject(directory, session);
      conversations.refreshQuietly();
    }

    const apps = payload.apps?.length ? { apps: payload.apps, app: payload.apps[0] } : {};
    const stoppedBy = (appIssue: AppIssue) => {
      store.setState({ notice: undefined, appIssue: { ...appIssue, conversation: key } });
      return false;
    };
    if (place.isLoose) {
      if (!conversations.madeFolder.get()) {
        const { appIssue } = readSendReply(
          await code.call('conversations.checkDraftApp', { text: payload.text, ...apps }),
        );
        if (hasMovedOn()) return false;
        if (appIssue) return stoppedBy(appIssue);
        const made = String(await code.call('conversations.create', {}));
        if (hasMovedOn()) return false;
        conversations.madeFolder.set(made);
      }
      const draft = views.newest(place.key) ?? before.projects.get(place.folder);
      directory = conversations.madeFolder.get() ?? directory;
      if (draft?.mode === 'plan') await code.call('session.setMode', { directory, mode: 'plan' });
      // What the user allowed the draft to do holds for the conversation it becomes.
      if (draft) await code.call('session.setPermissions', { directory, profile: draft.permissions });
    }

    const completed = (answered: string | undefined) => {
      rememberModel(answered, choice);
      if (session === null && answered !== undefined && !hasMovedOn()) {
        conversations.madeFolder.set(undefined);
        const { standalone, project } = target;
        const next: ActiveConversation = { folder: directory, session: answered };
        if (place.isLoose || standalone) next.standalone = true;
        if (project !== undefined) next.project = project;
        conversations.setActive(next);
      }
      conversations.refreshQuietly();
      return true;
    };
    const request = { directory, session, choice, ...message, ...apps };

    if (mode === 'wait') {
      const { session: answered } = readSendReply(await code.call('conversations.enqueue', { ...request, id }));
      return completed(answered);
    }
    if (payload.kind === 'goal') {
      const { text: args, ...rest } = request;
      const reply = readSendReply(await code.call('session.command', { ...rest, name: 'goal', args }));
      return reply.appIssue ? stoppedBy(reply.appIssue) : completed(reply.session);
    }
    const live = views.newest(key);
    if (live?.working || live?.busy) {
      if (payload.computer) {
        notify('Wait for the current response before using Computer.');
        return false;
      }
      await code.call('session.queue', { directory, session, ...message });
      return true;
    }

    setPending(key, { id, text: pendingText(payload, captures) });
    try {
      const reply = readSendReply(await code.call('session.send', { ...request, id }));
      if (reply.appIssue) {
        dropPending(key, id);
        return stoppedBy(reply.appIssue);
      }
      const answered = reply.session ?? key;
      if (answered !== key) {
        const turn = store.getState().pending.get(key);
        if (turn?.id === id) {
          setPending(answered, turn);
          setPending(key, undefined);
        }
      }
      completed(reply.session);
      setTimeout(() => dropPending(answered, id), PENDING_LIMIT);
      return true;
    } catch (error) {
      dropPending(key, id);
      notify(sendFailure(error));
      return false;
    }
  };

  const send: SendMessage = async (...message) => {
    const { active, shots, comments } = store.getState();
    const { draftKey } = currentPlace(store.getState());
    const captures = { shots: shots.get(draftKey) ?? [], comments: comments.get(draftKey) ?? [] };
    store.setState((state) => ({
      rewound: undefined,
      appIssue: undefined,
      sendingDrafts: new Set([...state.sendingDrafts, draftKey]),
      shots: withEntry(state.shots, draftKey, undefined),
      comments: withEntry(state.comments, draftKey, undefined),
    }));
    const accepted = await sendMessage(captures, message).catch((error: unknown) => {
      if (store.getState().active === active) notify(failure(error));
      return false;
    });
    store.setState((state) => ({
      sendingDrafts: new Set([...state.sendingDrafts].filter((key) => key !== draftKey)),
      ...(!accepted && {
        shots: putBack(state.shots, draftKey, captures.shots),
        comments: putBack(state.comments, draftKey, captures.comments),
      }),
    }));
    return accepted;
  };

  return {
    send,
    /** A message that a view holds needs no copy of ours any more. */
    followViews: () =>
      views.store.subscribe((shown) => {
        for (const [key, { id }] of store.getState().pending) {
          if (shown.get(key)?.view.messages.some((message) => message.id === id)) setPending(key, undefined);
        }
      }),
  };
}

export type Sending = ReturnType<typeof createSending>;

/** In front of what came meanwhile. */
function putBack<T extends { id: string }>(
  all: ReadonlyMap<string, readonly T[]>,
  key: string,
  taken: readonly T[],
): ReadonlyMap<string, readonly T[]> {
  if (taken.length === 0) return all;
  const present = all.get(key) ?? [];
  return withEntry(all, key, [...taken.filter(({ id }) => !present.some((other) => other.id === id)), ...present]);
}

/** What the thread shows of a message that no view holds yet. */
function pendingText({ text, skills }: SendPayload, { shots, comments }: DraftCaptures): string {
  return (
    segmentsToText(segmentMentions(text, messageBlocks(skills, undefined))) ||
    comments.map(({ comment }) => comment).join('\n') ||
    shots.map(({ app }) => app).join(', ')
  );
}

function sendFailure(error: unknown): string {
  const text = failure(error);
  const found = classifyChatError(text);
  if (found.kind === 'unknown') return text;
  return chatErrorText(found.kind === 'connection' && !navigator.onLine ? { kind: 'offline' } : found);
}

function readWorktree(answer: unknown) {
  const { directory, project, files, skills } = isPlainObject(answer) ? answer : {};
  if (typeof directory !== 'string') throw new Error('The worktree could not be made.');
  return {
    directory,
    project: optionalString(project),
    files: (Array.isArray(files) ? files : []) as AttachedFile[],
    skills: (Array.isArray(skills) ? skills : []) as SkillRef[],
  };
}
