import type { CodeNewsName } from '@varnok/desktop/shared/code-protocol';
import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent, Message, SessionView } from '@varnok/desktop/shared/session-records';
import { bridge, raise } from '@varnok/shell/testing/stub-bridge';
import { readSessionView } from '../records/session-view';

type Params = Record<string, unknown>;
/** An answer, or how to find it; an error is thrown. */
type Answer = unknown;

const permissions = { mode: 'ask', custom: { edit: 'ask', shell: 'ask', external_directory: 'ask' } } as const;

/** A Code host for component tests: notes what it is asked and answers as a test says. */
export function stubHost({ folders = ['/shop'], rows = [] }: { folders?: string[]; rows?: ConversationEntry[] } = {}) {
  const calls: [method: string, params: Params][] = [];
  const answers: Record<string, Answer> = {
    'conversations.list': rows,
    'conversations.draft': '/draft',
    'conversations.create': '/conversations/session-1',
    'conversations.views': { queued: [], unread: [] },
    'project.open': { models: [], mode: 'build', permissions, goal: false, current: null },
    'project.execution': { blocked: false },
    'session.open': ({ directory, id }: Params) => host.show(String(id), String(directory)),
    'session.goal': null,
    'session.children': [],
    'session.diff': [],
  };
  const host = {
    calls,
    answers,
    /** The parameters of each such request. */
    asked: (method: string) => calls.filter(([name]) => name === method).map(([, params]) => params),
    event: (name: CodeNewsName, data?: unknown) => raise(bridge.code.onEvent, name, data),
    /** Sends the view of a session. */
    show(session: string, directory = '/shop', view: Partial<SessionView> = {}, more: Partial<CodeViewEvent> = {}) {
      const shown = {
        ...readSessionView({ status: 'ready' }),
        session: { id: session, title: rows.find(({ id }) => id === session)?.title ?? '' },
        ...view,
      };
      host.event('view', { directory, view: shown, working: false, busy: false, mode: 'build', permissions, ...more });
    },
  };
  Object.assign(bridge.code, {
    projects: async () => folders,
    knownProjects: async () => [],
    call: async (method: string, params: Params = {}) => {
      calls.push([method, params]);
      const answer = answers[method];
      const found: unknown = await (typeof answer === 'function' ? answer(params) : answer);
      if (found instanceof Error) throw found;
      return found;
    },
  });
  bridge.canvas.list = async () => [];
  return host;
}

export function userMessage(id: string, text: string): Message {
  return { type: 'user', id, text, time: { created: 1 } };
}

/** An answer that a test gives when it is time. */
export function heldAnswer() {
  let give: (value: unknown) => void = () => undefined;
  const answer = new Promise((resolve) => {
    give = resolve;
  });
  return { answer: () => answer, give: (value?: unknown) => give(value) };
}
