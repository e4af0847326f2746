import type { SessionView } from '@varnok/desktop/shared/session-records';
import type { ReactElement } from 'react';
import { permissionPrompt } from '../turns/permission-prompt';
import { readAgentForm, readConnectionOffer } from './forms/agent-forms';
import { ConnectionProposalCard } from './forms/connection-card';
import { QuestionForm } from './forms/question-form';
import { PermissionCard, type PermissionDecision } from './permission-card';

interface QuestionPlace {
  folder: string;
  session: string | undefined;
  /** Answers whether the decision arrived. */
  decide: (id: string, decision: PermissionDecision) => Promise<boolean>;
}

/** The card that takes the composer's place: the first permission, else the first form. */
export function pendingQuestion(
  view: SessionView | undefined,
  { folder, session, decide }: QuestionPlace,
): ReactElement | undefined {
  const prompt = permissionPrompt(view, folder);
  if (prompt) {
    return <PermissionCard key={prompt.id} prompt={prompt} decide={(decision) => decide(prompt.id, decision)} />;
  }
  const form = readAgentForm(view?.forms[0]);
  if (!form) return undefined;
  const offer = readConnectionOffer(view?.forms[0]);
  if (offer) {
    return <ConnectionProposalCard key={form.id} folder={folder} session={session} id={form.id} connection={offer} />;
  }
  return <QuestionForm key={form.id} folder={folder} session={session} form={form} />;
}
