import type { SessionView } from '@varnok/desktop/shared/session-records';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { ShownDraft } from '../drafts/use-draft';
import { isCovered } from '../workspace/covering';
import { isKeyboardFree } from '../workspace/keyboard-owner';
import { focusQuestion } from './dock-place';
import { pendingQuestion } from './pending-question';
import { isTyping, useTypingWatch } from './stray-keys';

interface AskedComposer {
  view: SessionView | undefined;
  folder: string;
  /** A session is being opened or created, or a message taken back. */
  isLocked: boolean;
  draft: Pick<ShownDraft, 'editor' | 'facts'>;
  /** A message is being spoken. */
  isDictating: boolean;
}

/**
 * What the agent asks stands in the composer's place, or beside it when the user is writing a
 * message. That is decided when it comes: later it would move under somebody's hands. Only words
 * that are typed on it bring the composer, and a message that comes back.
 */
export function useQuestionPlace({ view, folder, isLocked, draft, isDictating }: AskedComposer) {
  const { editor, facts } = draft;
  const slot = useRef<HTMLDivElement>(null);
  const question = pendingQuestion(view, folder);
  const [place, setPlace] = useState<{ id: string; isBeside: boolean }>();
  const bringComposer = () => setPlace((shown) => shown && { ...shown, isBeside: true });

  let isBeside = place?.isBeside === true;
  if (question?.id !== place?.id) {
    isBeside = question !== undefined && (!facts.isBlank || isDictating || isTyping() || isChoosing());
    setPlace(question && { id: question.id, isBeside });
  }
  if (question && !isBeside && view?.returned?.length) bringComposer();
  useTypingWatch((card) => {
    if (isCovered() && !slot.current?.contains(card)) return;
    flushSync(bringComposer);
    editor()?.focus();
  });

  const isInstead = question !== undefined && !isBeside;
  const isUsable = !isLocked && !isInstead;
  // Whoever opens a conversation or has answered a question goes on writing.
  // oxlint-disable-next-line react/exhaustive-deps -- another question alone leads back, too
  useEffect(() => {
    if (isUsable && !isCovered() && isKeyboardFree()) editor()?.focus();
  }, [editor, isUsable, question?.id]);

  return {
    question,
    slot,
    isBeside,
    isInstead,
    /** For the whole dock: who has come into the message by Tab goes on from there, and not back to the question. */
    followTab({ key, target, currentTarget }: KeyboardEvent) {
      const isInMessage = (target as Element).closest('.composer-editor') !== null;
      if (key !== 'Tab' || !isInMessage) currentTarget.toggleAttribute('data-passing', key === 'Tab');
    },
    /** Leads from the message to the question; answers whether it did. */
    turnToQuestion(): boolean {
      if (!slot.current || slot.current.closest('[data-passing]')) return false;
      focusQuestion(slot.current.querySelector<HTMLElement>('section, form'));
      return true;
    },
  };
}

/** What is open at the composer would go with it, and the next key would answer instead of choose. */
const isChoosing = () => document.querySelector('.composer-area .popover') !== null;
