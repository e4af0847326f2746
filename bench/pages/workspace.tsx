import { bridge, raise } from '@varnok/shell/testing/stub-bridge';
import '@varnok/shell/tokens.css';
import '@varnok/shell/base.css';
import '@varnok/shell/kit/kit.css';
import { createWorkspace } from '@varnok/code/create-workspace';
import { WorkspaceLayout } from '@varnok/code/layout/workspace-layout';
import { buildTurns } from '@varnok/code/turns/build-turns';
import { WorkspaceContext } from '@varnok/code/workspace/workspace';
import type { ConversationEntry } from '@varnok/desktop/shared/code-records';
import type { CodeViewEvent, Message } from '@varnok/desktop/shared/session-records';
import { createRoot } from 'react-dom/client';
import { answer, longSession, viewEvent } from '../long-session';
import { benchDocument } from './canvas-document';
import { countDrawing, drawn } from './drawn-turns';
import { frames, soon, workOf } from './moments';

/** Turns and steps of each conversation, and of a long one. */
const TURNS = 60;
const STEPS = 360;
const LONG = { id: 'long', turns: 500, steps: 3000 };
/** Milliseconds between the events of a session in sight and out of it, as the host sends them. */
const VISIBLE = 1000 / 60;
const HIDDEN = 250;

const folderOf = (at: number, projects: number) => `/work/project-${at % projects}`;

/** A view as it arrives: text that is read anew each time. */
function send(id: string, directory: string, event: CodeViewEvent, name: 'view' | 'view.part') {
  const view = { ...event.view, session: { id, title: `Session ${id}` } };
  raise(bridge.code.onEvent, name, JSON.parse(JSON.stringify({ ...event, directory, view })));
}

/** Starts the workspace with this many conversations. */
async function start(conversations: number, projects: number) {
  const rows: ConversationEntry[] = Array.from({ length: conversations }, (_, at) => ({
    id: `s${at}`,
    directory: folderOf(at, projects),
    title: `Session s${at}`,
    activityAt: Date.now() - at * 3e6,
  }));
  const messages = new Map<string, Message[]>();
  const messagesOf = (id: string) => {
    const { turns, steps } = id === LONG.id ? LONG : { turns: TURNS, steps: STEPS };
    const made = messages.get(id) ?? longSession(turns, steps).map((each) => ({ ...each, id: `${each.id}_${id}` }));
    messages.set(id, made);
    return made;
  };
  let arrived = 0;

  const custom = { edit: 'ask', shell: 'ask', external_directory: 'ask' };
  const state = { models: [], mode: 'build', permissions: { mode: 'ask', custom }, goal: false, current: null };
  const answers: Record<string, (params: Record<string, unknown>) => unknown> = {
    'conversations.list': () => rows,
    'conversations.draft': () => '/draft',
    'project.open': () => state,
    'session.open': ({ id, directory }) => {
      const event = viewEvent(messagesOf(String(id)));
      arrived = performance.now();
      send(String(id), String(directory), event, 'view');
    },
    'session.children': () => [],
    'session.diff': () => [],
  };
  Object.assign(bridge.code, {
    call: async (method: string, params: Record<string, unknown> = {}) => answers[method]?.(params),
    projects: async () => Array.from({ length: projects }, (_, at) => folderOf(at, projects)),
  });

  const workspace = createWorkspace();
  workspace.start();
  createRoot(document.getElementById('root') ?? document.body).render(
    <WorkspaceContext value={workspace}>
      <WorkspaceLayout user={{ name: 'Ada', image: null }} />
    </WorkspaceContext>,
  );
  while (workspace.store.getState().starting) await frames(5);

  /** Times that the sidebar asked the rows for their age, which it does for each of them at once. */
  let reads = 0;
  workspace.store.setState(({ conversations: listed }) => ({
    conversations: listed.map((row) =>
      Object.defineProperties(
        { ...row },
        {
          activityAt: {
            get: () => {
              reads += 1;
              return row.activityAt;
            },
          },
          // A refresh compares the rows without asking for their age.
          toJSON: { value: () => row },
        },
      ),
    ),
  }));
  await frames(5);

  let inSight: string[] = [];

  return {
    /** Milliseconds from the arrival of each conversation's data until its newest answer is painted. */
    async open(count: number): Promise<number[]> {
      const times: number[] = [];
      for (let at = 0; at < count; at += 1) {
        const id = `s${(at * 7 + 1) % conversations}`;
        void workspace.conversations.open(folderOf(Number(id.slice(1)), projects), id);
        const newest = `#code-turn-msg_${TURNS - 1}_${id} .answer`;
        while (!document.querySelector(newest)) await frames(1);
        // Once the frame that shows it is painted.
        await frames(1);
        await soon();
        times.push(performance.now() - arrived);
        await frames(20);
      }
      return times;
    },
    /** Opens a canvas with a few screens beside the long conversation. */
    async openCanvas() {
      // With the page it would come before the bridge that it stands on.
      const { canvasBridge } = await import('@varnok/canvas/testing/canvas-bridge');
      const doc = benchDocument();
      canvasBridge({
        ...doc,
        pages: doc.pages.map((each) => ({ ...each, frames: each.frames.slice(0, 4), layers: [] })),
      });
      await workspace.conversations.open(folderOf(0, projects), LONG.id);
      while (!document.querySelector(`#code-turn-msg_${LONG.turns - 1}_${LONG.id} .answer`)) await frames(1);
      workspace.panels.openTab({ kind: 'canvas', canvasId: 'cnv_bench', name: 'Things' });
      while (!document.querySelector('[data-frame-id="f3"]')) await frames(1);
      await frames(60);
      const event = workspace.views.newest(LONG.id);
      countDrawing(buildTurns(event?.view, event?.directory ?? ''));
      drawn.clear();
      inSight = [...document.querySelectorAll('.turn:not(.waiting)')].map(({ id }) => id.replace('code-turn-', ''));
    },
    /** Has the canvas take the whole window, or gives the conversation its place back. */
    async toggleCanvas() {
      await workOf(workspace.canvas.toggle);
      await frames(2);
    },
    /** Of those that were there before. */
    turnsDrawn: () => inSight.filter((id) => drawn.has(id)).length,
    /** Opens the conversation whose answer `stream` has in sight. */
    openFirst: () => workspace.conversations.open(folderOf(0, projects), 's0'),
    /** Has sessions answer, the first of them in sight; answers the function that ends it. */
    stream(count: number) {
      const words = Array.from({ length: 40 }, (_, at) => answer(at))
        .join('\n')
        .split(/(?<=\s)/);
      const ids = Array.from({ length: count }, (_, at) => `s${at}`);
      for (const [at, id] of ids.entries()) {
        const asked: Message = { type: 'user', id: `msg_new_${id}`, text: 'And now?', time: { created: Date.now() } };
        send(id, folderOf(at, projects), viewEvent([asked], {}, true), 'view.part');
      }
      let spoken = 0;
      const say = (at: number) => {
        const id = `a_new_${ids[at]}`;
        const message: Message = { type: 'assistant', id, content: [{ type: 'text', id: 't', text: '' }], time: {} };
        const text = words.slice(0, spoken).join('');
        const event = viewEvent([message], { liveText: { [`${id}:t`]: text } }, true);
        send(ids[at] ?? '', folderOf(at, projects), event, 'view.part');
      };
      let isOver = false;
      const next = () => {
        if (isOver) return;
        spoken += 1;
        say(0);
        // As messages come: asking for frames would be work of its own.
        setTimeout(next, VISIBLE);
      };
      next();
      const timers = ids.slice(1).map((_, at) => setInterval(() => say(at + 1), HIDDEN));
      return () => {
        isOver = true;
        for (const timer of timers) clearInterval(timer);
      };
    },
    /** Whole renders of the sidebar since it was last asked. */
    sidebarRenders() {
      const renders = reads / conversations;
      reads = 0;
      return renders;
    },
  };
}

export type WorkspaceBench = Awaited<ReturnType<typeof start>>;

Object.assign(window, { startWorkspace: start });
