import type { CodeHost } from '../host/code-host';
import type { Session } from '../sessions/session';
import { conversation } from './conversation';
import type { ModelTask } from './models';
import { systemPrompt } from './prompt';
import { transcript } from './transcript';

const LIMIT_MS = 300_000;
/** Tokens, for models that don't tell. */
const CONTEXT = 50_000;
/** Characters of the conversation's end that do for a question about what is going on now. */
const RECENT = 8000;

/**
 * Answers from what the session knows, without tools and without leaving a trace in it.
 * `short` is for questions that its newest part answers.
 */
export async function answerAside(
  host: CodeHost,
  session: Session,
  question: string,
  { short = false } = {},
): Promise<string> {
  const scope = { host, session };
  const { id: model, effort, entry } = await host.models.choose(session.records.choice);
  // As a text to read: asked within its own conversation, a model goes on with the task.
  const whole = transcript(await conversation(scope, entry?.context), (entry?.context ?? CONTEXT) * 2);
  const said = short ? whole.slice(-RECENT) : whole;
  const messages = [
    { role: 'system' as const, content: await systemPrompt(scope) },
    {
      role: 'user' as const,
      content:
        `<conversation>\n${said}\n</conversation>\n\nThis is your conversation with the user so far. Beside the task ` +
        `they now ask what follows. Answer that alone, briefly and from what you know; you have no tools for it.\n\n${question}`,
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
  for await (const piece of host.models.reply(
    { model, effort, messages, vision: false },
    task,
    AbortSignal.timeout(LIMIT_MS),
  )) {
    if (piece.type === 'text') answer += piece.text;
  }
  if (!answer.trim()) throw new Error('The model gave no answer. Ask again.');
  return answer.trim();
}
