import type { ModelChoice } from '@varnok/desktop/shared/code-records';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { code, desktop, failure } from '@varnok/shell/bridge';
import { pruneDraftImages } from './attachments/image-drafts';
import type { ComposerAttachments, TakenAttachments } from './attachments/use-attachments';
import { leaveForSession, stayInDraft } from './following-draft';
import { type SlashCommand, typedCommand } from './slash-commands';
import type { Draft } from './use-draft';
import { injectCanvasBlocks } from './value/canvas-blocks';
import { type ComposerValue, EMPTY_COMPOSER_VALUE } from './value/composer-value';
import { type SendPayload, valueToPayload } from './value/payload';

/** "wait" sends when the folder is free, "worktree" runs in a checkout of its own. */
export type SendMode = 'normal' | 'wait' | 'worktree';

/** Answers whether the message was accepted; the sender tells the user why not. */
export type SendMessage = (
  payload: SendPayload,
  choice: ModelChoice,
  taken: TakenAttachments,
  mode: SendMode,
  id: string,
) => Promise<boolean>;

/** Another task uses the folder of the conversation. */
export interface BusyFolder {
  /** Running in a worktree is offered. */
  worktree: boolean;
}

/** The dock as it is at the moment of a submit. */
interface SubmittingDock {
  folder: string;
  canvasFolder: string;
  session: string | undefined;
  draftKey: string;
  hasProject: boolean;
  working: boolean;
  canvasAtSend: string | undefined;
  choice: ModelChoice;
  commands: readonly SlashCommand[];
  draft: Pick<Draft, 'editor' | 'read' | 'set' | 'leave' | 'arrive' | 'comeBack' | 'giveAway'>;
  attachments: Pick<ComposerAttachments, 'take' | 'detach' | 'reattach' | 'consume'>;
  maySend: (value: ComposerValue) => boolean;
  send: SendMessage;
  notify: (text: string) => void;
  setSending: (sending: boolean) => void;
  setBusyFolder: (card: BusyFolder | undefined) => void;
  /** The goal is new, so what is shown of it is out of date. */
  goalSent: () => void;
}

const MAX_FILES = 50;

export function newMessageId(): string {
  return `msg_${crypto.randomUUID().replaceAll('-', '')}`;
}

/** Sends the draft, one message at a time. The draft stays stored until the message has arrived. */
export function createSubmit(dock: () => SubmittingDock) {
  let inFlight = false;
  /** A refused message that is sent again unchanged keeps its id, so that it can't arrive twice. */
  let last: { id: string; value: ComposerValue } | undefined;

  const send = async (value: ComposerValue, mode: SendMode | undefined) => {
    const { draft, draftKey, attachments, session, notify, setSending, setBusyFolder, goalSent } = dock();
    const taken = attachments.take();
    const named = value.blocks.filter(({ kind }) => kind === 'file' || kind === 'attachment-file');
    if (named.length + taken.documents.length > MAX_FILES) {
      notify(`Attach up to ${MAX_FILES} files per message.`);
      return;
    }

    const id = last?.value === value ? last.id : newMessageId();
    last = { id, value };
    setBusyFolder(undefined);
    setSending(true);
    // At once: whatever is typed from now on is the next message.
    attachments.detach(taken);
    draft.leave(value);
    if (!session) leaveForSession(id, { draft, attachments });
    const sent = await deliver(dock, { value, taken, mode, id }).catch((error: unknown) => {
      notify(failure(error));
      return undefined;
    });
    if (sent) {
      last = undefined;
      const images = taken.images.map((image) => image.id);
      if (draft.arrive(images)) void pruneDraftImages(draftKey, new Set(images)).catch(() => undefined);
      if (sent.kind === 'goal') goalSent();
      attachments.consume(taken);
    } else {
      stayInDraft(id);
      attachments.reattach(taken);
      draft.comeBack();
    }
    setSending(false);
  };

  const submit = async (mode?: SendMode) => {
    const { draft, commands, maySend } = dock();
    const value = draft.read();
    if (inFlight || !maySend(value)) return;
    const typed = value.blocks.length === 0 ? typedCommand(value.text, commands) : undefined;
    if (typed) {
      draft.set(EMPTY_COMPOSER_VALUE);
      typed.command.run(typed.argument);
      return;
    }
    inFlight = true;
    try {
      await send(value, mode);
    } finally {
      inFlight = false;
    }
  };
  return { submit, isInFlight: () => inFlight };
}

interface Outgoing {
  value: ComposerValue;
  taken: TakenAttachments;
  mode: SendMode | undefined;
  id: string;
}

/** Checks the folder, pins the canvases and sends. Answers what has arrived, if it has. */
async function deliver(
  dock: () => SubmittingDock,
  { value, taken, mode, id }: Outgoing,
): Promise<SendPayload | undefined> {
  const { folder, canvasFolder, session, hasProject, working, canvasAtSend, choice, setBusyFolder } = dock();
  if (!mode && !working && hasProject) {
    const answer: unknown = await code.call('project.execution', { directory: folder, session });
    if (isPlainObject(answer) && answer.blocked === true) {
      setBusyFolder({ worktree: answer.worktree === true });
      return undefined;
    }
  }
  const pinned = await injectCanvasBlocks(value, canvasAtSend, (canvasId, layerIds) =>
    desktop.canvas.captureReference(canvasFolder, canvasId, layerIds),
  );
  const { draft, send } = dock();
  // Messages go to the open conversation, and by now that is another one.
  if (!draft.editor()) return undefined;
  const payload = valueToPayload(pinned);
  return (await send(payload, choice, taken, mode ?? 'normal', id)) ? payload : undefined;
}
