import type { CodeHost } from '../host/code-host';
import type { Session } from '../sessions/session';
import type { ModelTask } from './models';
import { conversation, systemPrompt } from './prompt';

const LIMIT_MS = 300_000;

/** Answers from what the session knows, without tools and without leaving a trace in it. */
export async function answerAside(host: CodeHost, session: Session, question: string): Promise<string> {
  const scope = { host, session };
  const { id: model, effort, entry } = await host.models.choose(session.records.choice);
  const messages = [
    { role: 'system' as const, content: await systemPrompt(scope) },
    ...(await conversation(scope, entry?.vision !== false)),
    {
      role: 'user' as const,
      content: `A question beside the task. Answer it briefly from what you know; you have no tools now.\n\n${question}`,
    },
  ];
  const task: ModelTask = {
    kind: 'side question',
    session: session.id,
    directory: session.directory,
    turn: '',
    asked: question,
    step: 0,
  };
  let answer = '';
  for await (const piece of host.models.reply({ model, effort, messages }, task, AbortSignal.timeout(LIMIT_MS))) {
    if (piece.type === 'text') answer += piece.text;
  }
  if (!answer.trim()) throw new Error('The model gave no answer. Ask again.');
  return answer.trim();
}
