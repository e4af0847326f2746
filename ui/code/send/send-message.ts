import type { AppIssue, ModelChoice } from '@varnok/desktop/shared/code-records';
import type { NamedApps } from '@varnok/desktop/shared/code-requests';
import type { AttachedFile, CodeViewEvent, SkillRef } from '@varnok/desktop/shared/session-records';
import { isPlainObject, optionalString } from '@varnok/desktop/shared/values';
import { code, desktop, failure } from '@varnok/shell/bridge';
import { classifyChatError } from '@varnok/shell/errors/classify';
import { chatErrorText } from '@varnok/shell/errors/error-kinds';
import { watch } from '@varnok/shell/lib/watch';
import { withEntry } from '@varnok/shell/lib/with-entry';
import { rememberAppshotIcon } from '../composer/attachments/appshot-icons';
import type { BusyFolder, Outgoing, SendMessage } from '../composer/submit';
import { draftOf, followSession, settleDrafts } from '../drafts/drafts';
import { injectCanvasBlocks } from '../message/canvas-blocks';
import { type ComposerValue, segmentsToText } from '../message/composer-value';
import { type SendPayload, valueToPayload } from '../message/payload';
import { messageBlocks, segmentMentions } from '../message/sent-blocks';
import { viewInbox } from '../records/messages';
import type { Conversations } from '../workspace/conversations';
import {
  type ActiveConversation,
  canvasFolder,
  conversationKey,
  currentPlace,
  placeOf,
} from '../workspace/current-session';
import { type ExpandedCanvas, expandedCanvas, frontCanvas } from '../workspace/expanded-canvas';
import { readSendReply } from '../workspace/host-records';
import type { LiveViews } from '../workspace/live-views';
import type { Projects } from '../workspace/projects';
import type { ModelChoices } from '../workspace/session-models';
import { type WorkspaceStore } from '../workspace/workspace-state';
import { type MessageContent, messageContent } from './message-attachments';
import { createTakingBack } from './returned-messages';

interface SendingOptions {
  store: WorkspaceStore;
  views: LiveViews;
  projects: Projects;
  conversations: Conversations;
  models: Pick<ModelChoices, 'remember'>;
  canvas: Pick<ExpandedCanvas, 'closeChat'>;
  /** False while another product is. */
  isShown: () => boolean;
}

/** A message on its way, and where it goes: the place that was open when the user sent it. */
interface Delivery {
  id: string;
  directory: string;
  session: string | null;
  /** Of the conversation, for what is shown of it meanwhile. */
  key: string;
  draftKey: string;
  /** Begun without a project. */
  isLoose: boolean;
  /** Written to a task at work, for when that ends. It may have been stopped since. */
  follows: boolean;
  /** Answers whether the user has left the conversation since. */
  hasMovedOn: () => boolean;
  /** The conversation goes on elsewhere, and the user with it. */
  moveTo: (target: ActiveConversation) => void;
}

/** How long a sent message may wait for its place in the thread. */
const PENDING_LIMIT = 15_000;

/** From the composer to a running turn, or back into the composer. */
export function createSending(options: SendingOptions) {
  const { store, views, projects, conversations, models, canvas, isShown } = options;
  const takeBack = createTakingBack(options);
  const setPending = (key: string, turn: { id: string; text: string } | undefined) =>
    store.setState(({ pending }) => ({ pending: withEntry(pending, key, turn) }));
  const dropPending = ({ key, id }: Delivery) => {
    if (store.getState().pending.get(key)?.id === id) setPending(key, undefined);
  };
  /** The conversation has another key from now on, and takes along what it shows of the message. */
  const changeKey = (delivery: Delivery, key: string) => {
    const turn = store.getState().pending.get(delivery.key);
    if (key !== delivery.key && turn?.id === delivery.id) {
      setPending(key, turn);
      setPending(delivery.key, undefined);
    }
    delivery.key = key;
  };
  /** The thread has the message before any view holds it. */
  const showPending = (delivery: Delivery, message: Outgoing) => {
    const { key, id, follows } = delivery;
    if (message.mode === 'wait' || follows || store.getState().pending.get(key)?.id === id) return;
    setPending(key, { id, text: pendingText(message) });
  };
  const isAtWork = (folder: string) => {
    const { conversations: rows, marks } = store.getState();
    return rows.some(({ id, directory }) => directory === folder && marks.get(id)?.working);
  };
  /** Where a message waits for the user is seen in its own conversation alone, and often the reason, too. */
  const tellOfReturn = ({ hasMovedOn }: Delivery, reason: string, { isSeenThere = true } = {}) => {
    if (hasMovedOn() || !isShown()) store.notify(`${reason} Your last message is back in its draft.`);
    else if (!isSeenThere) store.notify(reason);
  };
  /** The app needs the user first; nothing was sent. */
  const stoppedBy = (appIssue: AppIssue, delivery: Delivery) => {
    store.setState({ notice: undefined, appIssue: { ...appIssue, conversation: delivery.key } });
    tellOfReturn(delivery, appIssue.message);
    return false;
  };

  /** Has the task run in a checkout of its own. The paths in the message move there. */
  const toWorktree = async (delivery: Delivery, content: MessageContent): Promise<void> => {
    const { directory, session, draftKey, hasMovedOn, moveTo } = delivery;
    const { files, skills } = content;
    const answer = await code.call('project.worktree', { directory, session, files, skills });
    const worktree = readWorktree(answer);
    Object.assign(content, { files: worktree.files, skills: worktree.skills });
    delivery.directory = worktree.directory;
    changeKey(delivery, conversationKey(worktree.directory, session));
    if (!hasMovedOn()) {
      const { directory: folder, project } = worktree;
      moveTo({ folder, session, project, ...(session === null && { draftFrom: draftKey }) });
    }
    await projects.openProject(worktree.directory, session);
    conversations.refreshQuietly();
  };

  /** Gives a conversation without a project its own folder. Answers false when the message can't go. */
  const toOwnFolder = async (delivery: Delivery, text: string, apps: NamedApps): Promise<boolean> => {
    const { key, directory: draftFolder, hasMovedOn } = delivery;
    const draft = views.newest(key) ?? store.getState().projects.get(draftFolder);
    // Whoever has moved on may have begun another such conversation, with a folder of its own.
    let directory = hasMovedOn() ? undefined : conversations.madeFolder.get();
    if (directory === undefined) {
      const { appIssue } = readSendReply(await code.call('conversations.checkDraftApp', { text, ...apps }));
      if (appIssue) return stoppedBy(appIssue, delivery);
      directory = String(await code.call('conversations.create'));
      if (!hasMovedOn()) conversations.madeFolder.set(directory);
    }
    if (draft?.mode === 'plan') await code.call('session.setMode', { directory, mode: 'plan' });
    // What the user allowed the draft to do holds for the conversation it becomes.
    if (draft) await code.call('session.setPermissions', { directory, profile: draft.permissions });
    delivery.directory = directory;
    return true;
  };

  /** The message was taken; a new conversation has its session now. */
  const arrive = (delivery: Delivery, answered: string | undefined, choice: ModelChoice) => {
    const { session, directory, draftKey, isLoose, hasMovedOn, moveTo } = delivery;
    if (answered !== undefined) changeKey(delivery, answered);
    models.remember(answered, choice);
    if (answered !== undefined && conversations.madeFolder.get() === directory) conversations.madeFolder.set(undefined);
    if (session === null && answered !== undefined) followSession(draftKey, answered, hasMovedOn());
    if (session === null && answered !== undefined && !hasMovedOn()) {
      const { standalone, project } = store.getState().active;
      moveTo({
        folder: directory,
        session: answered,
        ...((isLoose || standalone) && { standalone: true }),
        ...(project !== undefined && { project }),
      });
    }
    conversations.refreshQuietly();
    return true;
  };

  const request = async (delivery: Delivery, message: Outgoing, payload: SendPayload): Promise<boolean> => {
    const { id, choice, mode } = message;
    const content = await messageContent(payload, message);
    const apps: NamedApps = payload.apps?.length ? { apps: payload.apps, app: payload.apps[0] } : {};
    if (mode === 'worktree') await toWorktree(delivery, content);
    if (delivery.isLoose && !(await toOwnFolder(delivery, payload.text, apps))) return false;

    const { directory, session } = delivery;
    const whole = { directory, session, id, choice, ...content, ...apps };
    if (mode === 'wait') {
      const reply = readSendReply(await code.call('conversations.enqueue', whole));
      return arrive(delivery, reply.session, choice);
    }
    if (payload.kind === 'goal') {
      const { text: args, ...rest } = whole;
      const reply = readSendReply(await code.call('session.command', { ...rest, name: 'goal', args }));
      return reply.appIssue ? stoppedBy(reply.appIssue, delivery) : arrive(delivery, reply.session, choice);
    }
    if (session && delivery.follows) {
      if (payload.computer) throw new Error('Wait for the current response before using Computer.');
      await code.call('session.queue', { directory, session, id, ...content });
      return true;
    }
    const reply = readSendReply(
      await code.call('session.send', whole).catch((error: unknown) => {
        throw new Error(sendFailure(error), { cause: error });
      }),
    );
    return reply.appIssue ? stoppedBy(reply.appIssue, delivery) : arrive(delivery, reply.session, choice);
  };

  /** While the user is asked how it runs, its words go on to mean what was selected when they were sent. */
  let heldBack: { id: string; pinned: ComposerValue } | undefined;
  /** Pins the canvases, checks the folder and sends. */
  const deliver = async (delivery: Delivery, message: Outgoing): Promise<boolean | BusyFolder> => {
    const { directory, session, key, isLoose, hasMovedOn } = delivery;
    const state = store.getState();
    const canvases = canvasFolder(directory, state);
    const isChecked = !message.mode && !isLoose && !views.newest(key)?.working;
    // Beside another task it would come and go at once, for the question how it shall run.
    if (!isChecked || !isAtWork(directory)) showPending(delivery, message);
    // Before anything else: the user goes on, and what they select next is not what they wrote about.
    const shown = { canvasId: frontCanvas(state)?.canvasId, isExpanded: expandedCanvas(state) !== undefined };
    const capture = (canvasId: string, layerIds?: string[]) =>
      desktop.canvas.captureReference(canvases, canvasId, layerIds);
    const answered = message.mode && heldBack?.id === message.id ? heldBack.pinned : undefined;
    const pinned = answered ?? (await injectCanvasBlocks(message.value, shown, capture));
    if (isChecked) {
      const answer: unknown = await code.call('project.execution', { directory, session });
      if (isPlainObject(answer) && answer.blocked === true) {
        tellOfReturn(delivery, 'Another task is using the folder.');
        heldBack = { id: message.id, pinned };
        return { worktree: answer.worktree === true };
      }
    }
    if (!hasMovedOn()) {
      showPending(delivery, message);
      canvas.closeChat();
    }
    return request(delivery, message, valueToPayload(pinned));
  };

  const send: SendMessage = async (message) => {
    const state = store.getState();
    const { folder, key, draftKey, isLoose } = currentPlace(state);
    if (!folder || state.creating || state.rewinding.has(key)) return false;
    let target = state.active;
    origin = target;
    const live = views.newest(key);
    const delivery: Delivery = {
      id: message.id,
      directory: folder,
      session: target.session,
      key,
      draftKey,
      isLoose,
      follows: target.session !== null && (live?.working || live?.busy) === true,
      hasMovedOn: () => store.getState().active !== target,
      moveTo(next) {
        target = next;
        conversations.setActive(next);
      },
    };

    const { rewound } = state;
    const keptIn = state.keptIn.get(key);
    store.setState({
      notice: undefined,
      rewound: undefined,
      keptIn: withEntry(state.keptIn, key, undefined),
      appIssue: undefined,
    });
    const outcome = await deliver(delivery, message).catch((error: unknown) => {
      tellOfReturn(delivery, failure(error), { isSeenThere: false });
      return false;
    });
    if (outcome === true) {
      message.shots.forEach(({ app, icon }) => rememberAppshotIcon(app, icon));
      setTimeout(() => dropPending(delivery), PENDING_LIMIT);
    } else {
      dropPending(delivery);
      // Only a message that arrived ends the time in which a rewind can be undone.
      store.setState((now) => ({
        rewound: now.rewound ?? rewound,
        keptIn: withEntry(now.keptIn, key, now.keptIn.get(key) ?? keptIn),
      }));
    }
    return outcome;
  };

  /** Where the page began, then where the last message was sent from. */
  let origin = store.getState().active;
  /** Page or host were gone before anybody heard that a first message had begun its conversation: the user goes on there. */
  const followFirst = async (draftKey: string, message: string) => {
    const { active } = store.getState();
    const isStillHere = active === origin && currentPlace(store.getState()).draftKey === draftKey;
    if (!isStillHere || active.session !== null) return;
    const rows = await conversations.refresh();
    const row = rows.find(({ lastMessage }) => lastMessage === message);
    if (!row) return;
    await projects.show(row.directory, row.id);
    if (store.getState().active !== active) return;
    draftOf(draftKey).moveTo(draftOf(row.id));
    conversations.setActive(placeOf(row.directory, row.id, rows));
  };

  /** A message that a view holds needs no copy of ours any more. */
  const settle = () => {
    const shown = views.store.getState();
    for (const [key, { id }] of store.getState().pending) {
      const live = shown.get(key);
      if (live && holds(live, id)) setPending(key, undefined);
    }
    const { conversations: rows, queued } = store.getState();
    settleDrafts(
      (id) =>
        // That of a new conversation may not be open yet.
        rows.some(({ lastMessage }) => lastMessage === id) ||
        queued.some((waiting) => waiting.id === id) ||
        [...shown.values()].some((live) => holds(live, id)),
      (draftKey, message) =>
        void followFirst(draftKey, message).catch((error: unknown) => store.notify(failure(error))),
    );
    void takeBack();
  };

  return {
    send,
    settle,
    followViews() {
      const stops = [
        views.store.subscribe(settle),
        watch(store, ({ rewinding, restores }) => [rewinding, restores], takeBack),
      ];
      return () => stops.forEach((stop) => stop());
    },
  };
}

export type Sending = ReturnType<typeof createSending>;

function holds({ view }: CodeViewEvent, id: string): boolean {
  const isIt = (message: { id: string }) => message.id === id;
  return view.messages.some(isIt) || viewInbox(view).some(isIt) || view.returned?.some(isIt) === true;
}

/** What the thread shows of a message that no view holds yet. */
function pendingText({ value, shots, comments }: Outgoing): string {
  const { text, skills } = valueToPayload(value);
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
