import type { ModelChoice } from '@varnok/desktop/shared/code-records';
import type { DraftContents } from '../drafts/draft-state';
import type { ShownDraft } from '../drafts/use-draft';
import {
  type ComposerValue,
  EMPTY_COMPOSER_VALUE,
  joinValues,
  sliceComposerValue,
  startsWithGoal,
} from '../message/composer-value';
import { type SlashCommand, typedCommand } from './slash-commands';

/** "wait" sends when the folder is free, "worktree" runs in a checkout of its own. */
export type SendMode = 'wait' | 'worktree';

/** A message that has left its draft. */
export interface Outgoing extends DraftContents {
  id: string;
  choice: ModelChoice;
  /** Absent until the user was asked how it runs beside another task. */
  mode?: SendMode;
}

/** Another task uses the folder of the conversation. */
export interface BusyFolder {
  /** Running in a worktree is offered. */
  worktree: boolean;
}

/** The question how a message runs beside that task. It belongs to this folder, session and mode. */
export interface BusyFolderQuestion extends BusyFolder {
  place: string;
}

/**
 * Sends to the conversation that is open now, wherever the user goes next. Answers whether the
 * message was accepted, or that its folder is busy; the sender tells the user of anything else.
 */
export type SendMessage = (message: Outgoing) => Promise<boolean | BusyFolder>;

/** The dock as it is at the moment of a submit. */
interface SubmittingDock {
  choice: ModelChoice;
  commands: readonly SlashCommand[];
  /** Sessions here can have one. */
  takesGoals: boolean;
  draft: Pick<ShownDraft, 'read' | 'set' | 'send' | 'arrived' | 'refused' | 'documents'>;
  maySend: (value: ComposerValue) => boolean;
  send: SendMessage;
  notify: (text: string) => void;
  setBusyFolder: (card: BusyFolder | undefined) => void;
  /** The goal is new, so what is shown of it is out of date. */
  goalSent: () => void;
}

const MAX_FILES = 50;

/** A draft that begins with the words of the token; nothing when it has the token, or no objective. */
function typedGoal(value: ComposerValue): ComposerValue | undefined {
  const [word] = /^\s*\/goal(?=\s+\S)/i.exec(value.text) ?? [];
  if (word === undefined || startsWithGoal(value)) return undefined;
  const token: ComposerValue = { text: '/goal', blocks: [{ kind: 'goal', start: 0, end: 5 }] };
  return joinValues(token, sliceComposerValue(value, word.length), '');
}

/** Sends the draft, one message at a time. */
export function createSubmit(dock: () => SubmittingDock) {
  let inFlight = false;

  const send = async (value: ComposerValue, mode: SendMode | undefined) => {
    const { draft, choice, notify, setBusyFolder, goalSent, send: sendMessage } = dock();
    const named = value.blocks.filter(({ kind }) => kind === 'file');
    if (named.length + draft.documents.length > MAX_FILES) {
      notify(`Attach up to ${MAX_FILES} files per message.`);
      return;
    }

    setBusyFolder(undefined);
    const outcome = await sendMessage({ ...draft.send(), choice, mode });
    if (outcome === true) draft.arrived();
    else draft.refused();
    if (typeof outcome === 'object') setBusyFolder(outcome);
    else if (outcome && startsWithGoal(value)) goalSent();
  };

  const submit = async (mode?: SendMode) => {
    const { draft, commands, takesGoals, maySend } = dock();
    const value = draft.read();
    if (inFlight || !maySend(value)) return;
    const typed = value.blocks.length === 0 ? typedCommand(value.text, commands) : undefined;
    if (typed) {
      draft.set(EMPTY_COMPOSER_VALUE);
      if ((await typed.command.run(typed.argument)) === false) draft.set(joinValues(value, draft.read()));
      return;
    }
    const goal = takesGoals ? typedGoal(value) : undefined;
    if (goal) draft.set(goal);
    inFlight = true;
    try {
      await send(goal ?? value, mode);
    } finally {
      inFlight = false;
    }
  };
  return { submit, isInFlight: () => inFlight };
}
