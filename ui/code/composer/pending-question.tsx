import type { SessionView } from '@varnok/desktop/shared/session-records';
import type { Ref } from 'react';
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

interface PendingQuestionProps {
  ref: Ref<HTMLDivElement>;
  question: Question;
  folder: string;
  session: string | undefined;
  isBeside: boolean;
  /** Answers whether the decision arrived. */
  decide: (id: string, decision: PermissionDecision) => Promise<boolean>;
  /** For Escape; absent while nothing is to be stopped. */
  stop: (() => void) | undefined;
}

/** Stands in the composer's place, or above it while a message is being written. */
export function PendingQuestion({ ref, question, folder, session, isBeside, decide, stop }: PendingQuestionProps) {
  const { id, prompt, form, offer } = question;
  const place = { folder, session, isBeside };
  return (
    <div
      ref={ref}
      className="composer-question"
      onKeyDown={(event) => {
        // From a form it would take the answers along.
        if (event.key !== 'Escape' || !prompt || !stop) return;
        event.preventDefault();
        stop();
      }}
    >
      {prompt ? (
        <PermissionCard key={id} prompt={prompt} isBeside={isBeside} decide={(decision) => decide(id, decision)} />
      ) : offer ? (
        <ConnectionProposalCard key={id} {...place} id={id} connection={offer} />
      ) : (
        form && <QuestionForm key={id} {...place} form={form} />
      )}
    </div>
  );
}
