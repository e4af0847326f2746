import type { ModelChoice } from '@varnok/desktop/shared/code-records';
import { isPlainObject } from '@varnok/desktop/shared/values';
import { code, desktop, failure } from '@varnok/shell/bridge';
import type { Attachments } from '../drafts/draft-state';
import type { ShownDraft } from '../drafts/use-draft';
import { type SlashCommand, typedCommand } from './slash-commands';
import { injectCanvasBlocks } from './value/canvas-blocks';
import { type ComposerValue, EMPTY_COMPOSER_VALUE } from './value/composer-value';
import { type SendPayload, valueToPayload } from './value/payload';

/** "wait" sends when the folder is free, "worktree" runs in a checkout of its own. */
export type SendMode = 'normal' | 'wait' | 'worktree';

/** Answers whether the message was accepted; the sender tells the user why not. */
export type SendMessage = (
  payload: SendPayload,
  choice: ModelChoice,
  taken: Attachments,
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
  hasProject: boolean;
  working: boolean;
  canvasAtSend: string | undefined;
  choice: ModelChoice;
  commands: readonly SlashCommand[];
  draft: Pick<ShownDraft, 'editor' | 'read' | 'set' | 'send' | 'arrived' | 'refused' | 'documents'>;
  maySend: (value: ComposerValue) => boolean;
  send: SendMessage;
  notify: (text: string) => void;
  setBusyFolder: (card: BusyFolder | undefined) => void;
  /** The goal is new, so what is shown of it is out of date. */
  goalSent: () => void;
}

const MAX_FILES = 50;

/** Sends the draft, one message at a time. */
export function createSubmit(dock: () => SubmittingDock) {
  let inFlight = false;

  const send = async (value: ComposerValue, mode: SendMode | undefined) => {
    const { draft, notify, setBusyFolder, goalSent } = dock();
    const named = value.blocks.filter(({ kind }) => kind === 'file');
    if (named.length + draft.documents.length > MAX_FILES) {
      notify(`Attach up to ${MAX_FILES} files per message.`);
      return;
    }
    setBusyFolder(undefined);
    const { id, ...taken } = draft.send();
    const sent = await deliver(dock, { value, taken, mode, id }).catch((error: unknown) => {
      notify(failure(error));
      return undefined;
    });
    if (sent) draft.arrived();
    else draft.refused();
    if (sent?.kind === 'goal') goalSent();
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
  taken: Attachments;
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
