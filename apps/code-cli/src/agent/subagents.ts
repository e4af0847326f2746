import type { IdleMessage, SubagentSummary } from '@varnok/desktop/shared/session-records';
import type { CodeHost } from '../host/code-host';
import { newMessageId, type Session } from '../sessions/session';
import { sessionTimes, waitingFor } from '../sessions/session-view';
import { type Tool, type ToolCall, ToolError } from '../tools/tool';
import { askThrough } from './questions';

/** The page hides this line. */
const SPAWNED = 'You are a subagent spawned by another session.';

export const subagentTool: Tool = {
  name: 'subagent',
  description:
    'Hand a part of the task to a subagent. It has your tools and the same folder, but knows nothing of this conversation, ' +
    'and the user doesn’t see its answer: you do. Use it to search through much text of which you need only the result, and ' +
    'for parts that don’t touch the same files; several calls in one reply run side by side. Small things are done faster by yourself.',
  parameters: {
    type: 'object',
    required: ['description', 'prompt'],
    properties: {
      description: { type: 'string', description: 'The part in three to six words, for the user' },
      prompt: {
        type: 'string',
        description:
          'The whole task: what is known, which paths matter, whether it may change files, what its answer should hold',
      },
      sessionID: { type: 'string', description: 'An earlier subagent, as its answer names it, to go on with it' },
    },
  },
  together: true,
  async run({ description, prompt, sessionID }, call) {
    if (typeof prompt !== 'string' || !prompt.trim()) throw new ToolError('Give the subagent a `prompt`.');
    const title = typeof description === 'string' && description.trim() ? description.trim() : 'Subagent';
    const child = await subagentFor(sessionID, title, call);
    askThrough(child, call.session);
    // After a kill the agent can still go on with it.
    const { message, part } = call;
    call.session.keep({ tool: { message, part, state: { metadata: { sessionID: child.id } } } });
    call.progress({ metadata: { sessionID: child.id, status: 'running' } });
    const text = `${SPAWNED}\n${prompt}`;
    const outcome = await call.host.work.runSubagent(
      child,
      { type: 'user', id: newMessageId(), text, time: { created: Date.now() } },
      call,
    );
    const metadata = { sessionID: child.id, status: outcome === 'interrupted' ? 'cancelled' : outcome };
    return { content: `${answerOf(child, outcome)}\n\n(sessionID: ${child.id})`, metadata };
  },
};

async function subagentFor(id: unknown, title: string, { host, session }: ToolCall): Promise<Session> {
  // Some models fill in every field.
  const earlier = typeof id === 'string' && id.trim() ? id : undefined;
  if (earlier !== undefined && host.sessions.summary(earlier)?.parent !== session.id) {
    throw new ToolError(`There is no subagent “${earlier}”. Leave \`sessionID\` out to start a new one.`);
  }
  const subagent = earlier === undefined ? undefined : await host.sessions.open(earlier);
  const { directory, project, standalone, mode, permissions, choice } = session.records;
  const same = { directory, project, standalone, mode, permissions, choice };
  // While it rested, the user may have taken leave back or moved the session to a worktree.
  subagent?.keep({ set: same });
  return subagent ?? host.sessions.create({ ...same, title, parent: session.id });
}

function answerOf(child: Session, outcome: IdleMessage['outcome']): string {
  const answer = lastWords(child);
  if (outcome === 'interrupted') return `The user stopped this subagent. ${answer}`.trim();
  if (outcome === 'failed') return `The subagent failed. ${answer}`.trim();
  return answer || 'The subagent had nothing to say.';
}

function lastWords(session: Session): string {
  const reply = session.visible().findLast((message) => message.type === 'assistant');
  if (reply?.type !== 'assistant') return '';
  return reply.content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n\n');
}

/** A session's subagents, oldest first. */
export async function subagentsOf(host: CodeHost, session: string): Promise<SubagentSummary[]> {
  const rows = host.sessions.summaries().filter(({ parent }) => parent === session);
  const children = await Promise.all(rows.map(({ id }) => host.sessions.open(id)));
  return children
    .sort((a, b) => a.records.created - b.records.created)
    .map((child) => ({
      id: child.id,
      title: child.records.title,
      ...sessionTimes(child),
      waiting: waitingFor(child),
      permissions: child.live.permissions,
      forms: child.live.forms,
    }));
}

/** A subagent of the session. */
export async function openSubagent(host: CodeHost, session: string, child: string): Promise<Session> {
  if (host.sessions.summary(child)?.parent !== session) throw new Error('This subagent no longer exists.');
  return host.sessions.open(child);
}
