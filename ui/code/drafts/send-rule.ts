import { type ComposerValue, hasTextOutsideBlocks, startsWithGoal } from '../message/composer-value';

/** What a draft is, as far as sending and the controls around it depend on it. */
export interface DraftFacts {
  isBlank: boolean;
  hasGoal: boolean;
  hasComputer: boolean;
  hasApp: boolean;
  /** Words beside the tokens. */
  hasWords: boolean;
}

export function draftFacts(value: ComposerValue): DraftFacts {
  const has = (kind: string) => value.blocks.some((block) => block.kind === kind);
  return {
    isBlank: value.text.trim() === '',
    hasGoal: startsWithGoal(value),
    hasComputer: has('computer'),
    hasApp: has('app'),
    hasWords: hasTextOutsideBlocks(value),
  };
}

export interface SendSituation {
  /** A message of this draft is on its way. */
  pending: boolean;
  /** Permissions of the session are not settled. */
  permissionSync: boolean;
  /** An undo, a redo or a rewind runs. */
  rewinding: boolean;
  /** The Computer works for this session. */
  computerBusy: boolean;
  computerAvailable: boolean;
  hasAttachments: boolean;
}

export function maySend(draft: DraftFacts, situation: SendSituation): boolean {
  const { pending, permissionSync, rewinding, computerBusy, computerAvailable, hasAttachments } = situation;
  if (pending || permissionSync || rewinding || computerBusy) return false;
  if (draft.isBlank && !hasAttachments) return false;
  if (draft.hasComputer && !computerAvailable) return false;
  // A goal, an app or the Computer needs to be told what to do.
  return draft.hasWords || !(draft.hasGoal || draft.hasApp || draft.hasComputer);
}
