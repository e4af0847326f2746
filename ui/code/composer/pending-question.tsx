import type { SessionView } from '@varnok/desktop/shared/session-records';
import { useState } from 'react';
import { type PermissionPrompt, permissionPrompt } from '../turns/permission-prompt';
import { type ConnectionOffer, type QuestionFormRecord, readAgentForm, readConnectionOffer } from './forms/agent-forms';
import { ConnectionProposalCard } from './forms/connection-card';
import { QuestionForm } from './forms/question-form';
import { PermissionCard, type PermissionDecision } from './permission-card';

interface Question {
  id: string;
  prompt?: PermissionPrompt;
  form?: QuestionFormRecord;
  offer?: ConnectionOffer;
}

/** What the agent waits for: the first permission, else the first form. */
export function pendingQuestion(view: SessionView | undefined, folder: string): Question | undefined {
  const prompt = permissionPrompt(view, folder);
  if (prompt) return { id: prompt.id, prompt };
  const form = readAgentForm(view?.forms[0]);
  return form && { id: form.id, form, offer: readConnectionOffer(view?.forms[0]) };
}

/**
 * Whether a question leaves the composer where it is. Decided when it comes: later it would
 * move under somebody's hands. With a function that brings the composer for a message.
 */
export function useIsBeside(question: Question | undefined, isWriting: () => boolean): [boolean, () => void] {
  const [place, setPlace] = useState<{ id: string; isBeside: boolean }>();
  const bring = () => setPlace((shown) => shown && { ...shown, isBeside: true });
  if (question?.id === place?.id) return [place?.isBeside === true, bring];
  const next = question && { id: question.id, isBeside: isWriting() };
  setPlace(next);
  return [next?.isBeside === true, bring];
}

interface PendingQuestionProps {
  question: Question;
  folder: string;
  session: string | undefined;
  isBeside: boolean;
  /** Answers whether the decision arrived. */
  decide: (id: string, decision: PermissionDecision) => Promise<boolean>;
}

/** Stands in the composer's place, or above it while a message is being written. */
export function PendingQuestion({ question, folder, session, isBeside, decide }: PendingQuestionProps) {
  const { id, prompt, form, offer } = question;
  if (prompt) {
    return <PermissionCard key={id} prompt={prompt} isBeside={isBeside} decide={(decision) => decide(id, decision)} />;
  }
  const place = { folder, session, isBeside };
  if (offer) return <ConnectionProposalCard key={id} {...place} id={id} connection={offer} />;
  return form && <QuestionForm key={id} {...place} form={form} />;
}
