/*
 * Makes up session data of a chosen size, without a service or a model. `longSession` builds the
 * messages turn by turn from tool parts and a closing answer, and `viewEvent` wraps such messages
 * in the event that a view receives. The content depends on the turn and step numbers alone, so
 * the same sizes give the same session again.
 */
import { draftEvent } from '@varnok/code-cli/sessions/session-view';
import type {
  AssistantMessage,
  CodeViewEvent,
  Message,
  MessagePart,
  SessionView,
} from '@varnok/desktop/shared/session-records';

/** A session as an agent leaves it after weeks: requests, explored files, edits, commands and answers. */
export function longSession(turns: number, steps: number): Message[] {
  const messages: Message[] = [];
  // Steps are spread evenly and rounded: 3000 steps over 500 turns give 6 in each. With 10 steps
  // over 4 turns, 2.5 becomes 3, so 12 are made.
  const each = Math.round(steps / turns);
  for (let turn = 0; turn < turns; turn += 1) {
    // Turns start 1,000 seconds apart and last 60, so times rise with the turn number. The
    // messages of one turn share the same time object.
    const time = { created: turn * 1e6, completed: turn * 1e6 + 60_000 };
    messages.push({
      type: 'user',
      id: `msg_${turn}`,
      text: `Request ${turn}: keep what is typed while it restarts.`,
      time,
    });
    for (let step = 0; step < each; step += 1) {
      const id = `a_${turn}_${step}`;
      // `finish` stands after the spread so that it replaces the 'stop' set by `answered`: the
      // agent goes on after this message, and the text message below ends the turn.
      messages.push({ ...answered(id, [toolPart(turn, step)], time), finish: 'tool-calls' });
    }
    messages.push(answered(`a_${turn}_end`, [{ type: 'text', id: 't', text: answer(turn) }], time));
    messages.push({ type: 'idle', id: `i_${turn}`, outcome: 'succeeded', time });
  }
  // Built from oldest to newest, then turned round: the idle mark of the last turn comes first and
  // the first request last.
  return messages.reverse();
}

function answered(id: string, content: MessagePart[], time: AssistantMessage['time']): AssistantMessage {
  return { type: 'assistant', id, model: { providerID: 'varnok', id: 'qwen3' }, content, finish: 'stop', time };
}

/**
 * Sixty lines, made once and shared by the tool parts, so a long session does not hold a copy for
 * each step.
 */
const output = Array.from({ length: 60 }, (_, line) => `${line}  const value = compute(${line}, "key");`).join('\n');

function toolPart(turn: number, step: number): MessagePart {
  const path = `/work/src/part-${turn}-${step}.ts`;
  const part = (name: string, input: Record<string, unknown>, metadata = {}): MessagePart => {
    const state = { status: 'completed', input, metadata, content: output };
    return { type: 'tool', id: `p${step}`, name, state };
  };
  // Steps take turns by their remainder: 0 reads, 1 runs a command, 2 edits. Six steps give two of
  // each kind.
  if (step % 3 === 0) return part('read', { path });
  if (step % 3 === 1) return part('bash', { command: `npm test -- part-${turn}` }, { exit: 0 });
  const patch = `@@ -1,3 +1,3 @@\n const a = 1;\n-const b = 2;\n+const b = 3;\n const c = 4;\n`;
  return part('edit', { path }, { files: [{ file: path, patch, additions: 1, deletions: 1 }] });
}

export function answer(turn: number): string {
  return `Orders now survive a restart, see [the form](src/form-${turn}.ts). It hands each one to an **outbox**, which keeps it in the browser.

- \`outbox.ts\` stores an order before the form clears, then tries again after 1, 2, 4 and at most 30 seconds.
- Each order carries an id, so the server books it once even if it arrives twice.

\`\`\`ts
// The order is safe before the form clears.
await store.put({ id, order, attempts: 0 });
void flush();
\`\`\`

One thing is yours to decide: orders older than a day still wait. Should the form ask before it sends them?
`;
}

export function viewEvent(messages: Message[], more: Partial<SessionView> = {}, working = false): CodeViewEvent {
  const custom = { edit: 'ask', shell: 'ask', external_directory: 'ask' } as const;
  // The draft supplies the fields that are not set here. Its view is taken out so that session and
  // messages can be laid over it; `more` is spread last and wins over both.
  const { view, ...event } = draftEvent('/work', 'build', { mode: 'ask', custom });
  const session = { id: 's', title: 'Long' };
  return { ...event, view: { ...view, session, messages, ...more }, working, busy: working };
}
