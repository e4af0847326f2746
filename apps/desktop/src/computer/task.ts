import { randomUUID } from 'node:crypto';
import { type JsonRpcServer, openJsonRpcServer } from '@varnok/common/json-rpc-http';
import { SESSION_META } from '@varnok/common/tool-call-meta';
import type { WindowsOnly } from '../host/application-host';
import type { CodeEventName } from '../shared/code-protocol';
import type { CodeCall } from '../shared/code-requests';
import type { ComputerState } from '../shared/desktop-records';
import type { CodeViewEvent } from '../shared/session-records';
import { isRecord, messageOf } from '../shared/values';
import type { WindowsHelper } from '../windows-helper';
import { type ComputerHelper, startComputerHelper } from './computer-helper';
import type { Indicator } from './indicator';
import { type Permission, type PermissionRequest, type RememberedApps, taskPermissions } from './permission';
import { type StateChange, type TargetWindow, targetWindow } from './target-window';
import { turnEnd } from './task-end';
import { toolCalls } from './tool-calls';
import { INSTRUCTIONS, readCall, TOOLS, type ToolResult, toolContent } from './tools';

/** The one task in which an agent uses the windows of other applications. */
export interface Computer {
  /** The visible task, if any. */
  status(): ComputerState | null;
  stop(): void;
  /** Takes every event of the Code host. */
  event(name: CodeEventName, data: unknown): void;
  /** Completes when the last task has let go of the Code host. */
  settled(): Promise<void>;
  /** Answers the session in which the task runs, or null when it was declined. */
  start(task: ComputerTask): Promise<string | null>;
  /** Stops the task of this message or goal. */
  stopTurn(message: string): void;
  stopSession(directory: string, session: unknown): void;
  /** Stops the goal's task once `read` tells another status than "active". */
  watchGoal(read: () => Promise<unknown>): void;
}
export interface ComputerTask {
  directory: string;
  /** The message's id, or a mark for a goal. */
  message: string;
  call: CodeCall;
  /** Started by a preference, not by the user: stays invisible and gives way. */
  automatic: boolean;
  goal?: boolean;
}

export interface ComputerOptions {
  /** Absent where there is no Computer. */
  system?: { windows: WindowsOnly; helper: WindowsHelper; indicator: Indicator };
  publish: (state: ComputerState | null) => void;
  /** Folders are the same when their keys are. */
  key: (folder: string) => string;
  approve: (request: PermissionRequest, signal: AbortSignal) => Promise<Permission>;
  remembered: RememberedApps;
}

const MOST_CHARACTERS = 32_768;
const RECEIVE_MS = 45_000;
const GOAL_MS = 3000;
/** So long the last answers of a task may take to leave. */
const LAST_WORDS_MS = 1000;

const stopped = () => new Error('Computer was stopped.');

interface Task extends ComputerTask {
  /** Bearer of the endpoint, which nobody else may know. */
  token: string;
  session?: string;
  /** The user sees it. */
  visible: boolean;
  state: ComputerState;
  /** An action of the agent is under way. */
  acting: boolean;
  abort: AbortController;
  isOver: (name: string, event: CodeViewEvent) => boolean;
  target: TargetWindow;
  run: ReturnType<typeof toolCalls>;
  /** Started by the agent's first call. */
  helper?: ComputerHelper;
  cleanUp: () => Promise<void>;
  goalTimer?: NodeJS.Timeout;
}

export function createComputer({ system, publish, key, approve, remembered }: ComputerOptions): Computer {
  let current: Task | undefined;
  let detaching: Promise<void> = Promise.resolve();
  /** Sessions whose agents ask for nothing. */
  const unasked = new Set<string>();

  function checkRunning(task: Task): void {
    if (task !== current) throw stopped();
  }
  function setState(task: Task, { app, phase, action, shortcut }: StateChange & { shortcut?: boolean }): void {
    checkRunning(task);
    const { directory, session, state } = task;
    task.state = { directory, session, app, phase, action, shortcut: shortcut ?? state.shortcut };
    if (task.visible) publish(task.state);
  }

  function stop(): void {
    const task = current;
    if (!task) return;
    current = undefined;
    clearInterval(task.goalTimer);
    task.abort.abort(stopped());
    task.target.end();
    task.helper?.close();
    detaching = task.cleanUp().catch(() => undefined);
    if (task.visible) publish(null);
  }

  function makeTask(given: ComputerTask, { windows, indicator }: NonNullable<typeof system>): Task {
    const { directory, message, automatic, goal = false } = given;
    const abort = new AbortController();
    const helper = () => {
      if (!task.helper) throw stopped();
      return task.helper;
    };
    const target = targetWindow({
      windows,
      indicator,
      helper,
      checkRunning: () => checkRunning(task),
      state: () => task.state,
      setState: (change) => setState(task, change),
      acting: () => task.acting,
      stop,
    });
    const permissions = taskPermissions({
      approve,
      remembered,
      unasked: () => task.session !== undefined && unasked.has(task.session),
      signal: abort.signal,
      asking(app) {
        // It would lie over the question.
        indicator.clear();
        setState(task, { app, phase: 'paused', action: 'Waiting for permission' });
      },
      answered: (granted) =>
        setState(task, { phase: 'active', action: granted ? 'Access granted for this task' : 'Permission denied' }),
    });
    const task: Task = {
      ...given,
      token: randomUUID(),
      visible: !automatic,
      state: { directory, phase: 'starting', action: 'Connecting to Code', shortcut: false },
      acting: true,
      abort,
      isOver: turnEnd(message, goal),
      target,
      run: toolCalls({ helper, target, permissions, signal: abort.signal }),
      cleanUp: async () => undefined,
    };
    return task;
  }

  /** The agent's first call: from now on the user sees the task and can stop it. */
  function begin(task: Task): void {
    if (task.helper || !system) return;
    try {
      task.helper = startComputerHelper(system.helper, () => {
        if (task === current) stop();
      });
    } catch (error) {
      stop();
      throw error;
    }
    task.visible = true;
    setState(task, { phase: 'active', action: 'Finding apps' });
    task.target.watch();
  }

  async function callTool(task: Task, params: unknown): Promise<ToolResult> {
    const { name, arguments: given, _meta } = isRecord(params) ? params : {};
    const session = isRecord(_meta) ? _meta[SESSION_META] : undefined;
    if (task !== current || !task.session || session !== task.session) {
      return toolContent('This session does not have permission to use Computer.', true);
    }
    if (task.acting) return toolContent('Computer is busy. Try the action again in sequence.', true);
    task.acting = true;
    try {
      await task.target.settled();
      checkRunning(task);
      const call = readCall(name, given);
      begin(task);
      return await task.run(call);
    } catch (error) {
      return toolContent(messageOf(error) || 'Computer action failed.', true);
    } finally {
      task.acting = false;
    }
  }

  function openEndpoint(task: Task): Promise<JsonRpcServer> {
    return openJsonRpcServer<Task>({
      longestBody: { characters: MOST_CHARACTERS },
      receiveMs: RECEIVE_MS,
      admit: ({ headers }, { pathname }) =>
        pathname === '/mcp' && task === current && headers.authorization === `Bearer ${task.token}` ? task : 403,
      methods: {
        initialize: () => ({
          protocolVersion: '2025-11-25',
          capabilities: { tools: {} },
          serverInfo: { name: 'varnok-computer', version: '1.0.0' },
          instructions: INSTRUCTIONS,
        }),
        'tools/list': () => ({ tools: TOOLS }),
        'tools/call': (params, caller) => callTool(caller, params),
        ping: () => ({}),
      },
    });
  }

  /** Opens the endpoint and offers it to the Code host, which may decline. */
  async function offer(task: Task): Promise<string | null> {
    const { directory, call, token, automatic } = task;
    const server = await openEndpoint(task);
    if (task !== current) {
      await server.close();
      throw stopped();
    }
    const url = `http://127.0.0.1:${server.port}/mcp`;
    const prepared = call('computer.prepare', { directory, url, token, automatic });
    task.cleanUp = async () => {
      await server.close(LAST_WORDS_MS);
      if (await prepared) await call('computer.detach', { directory, token });
    };
    const answer = await prepared;
    checkRunning(task);
    const { session } = isRecord(answer) ? answer : {};
    if (typeof session !== 'string') {
      stop();
      return null;
    }
    task.session = session;
    task.acting = false;
    if (task.visible) setState(task, { phase: 'active', action: 'Waiting for the agent' });
    return session;
  }

  return {
    status: () => (current?.visible ? current.state : null),
    stop,
    settled: () => detaching,
    async start(given) {
      if (!system) throw new Error('Computer is available on Windows.');
      await detaching;
      if (current) {
        if (given.automatic) return null;
        throw new Error('Stop the current Computer task before starting another.');
      }
      const task = makeTask(given, system);
      current = task;
      if (task.visible) publish(task.state);
      try {
        return await offer(task);
      } catch (error) {
        if (task === current) stop();
        throw error;
      }
    },
    stopTurn(message) {
      if (current?.message === message) stop();
    },
    stopSession(directory, session) {
      if (current && key(current.directory) === key(directory) && current.session === session) stop();
    },
    watchGoal(read) {
      const task = current;
      if (!task?.goal) return;
      const look = async () => {
        const goal = await read();
        if (task === current && isRecord(goal) && goal.status !== 'active') stop();
      };
      task.goalTimer = setInterval(() => void look().catch(() => undefined), GOAL_MS);
    },
    event(name, data) {
      if (name !== 'view' && name !== 'view.part') return;
      const event = readView(data);
      if (!event) return;
      const { directory, view, permissions } = event;
      const session = view.session?.id ?? '';
      if (permissions.mode === 'yolo') unasked.add(session);
      else unasked.delete(session);
      const task = current;
      if (!task || task.session !== session || key(task.directory) !== key(directory)) return;
      if (task.isOver(name, event)) stop();
    },
  };
}

/** The Code host's own records, as far as they are a session's. */
function readView(data: unknown): CodeViewEvent | undefined {
  if (!isRecord(data) || typeof data.directory !== 'string' || !isRecord(data.permissions)) return undefined;
  const { view } = data;
  const isSession = isRecord(view) && isRecord(view.session) && Array.isArray(view.messages);
  return isSession ? (data as unknown as CodeViewEvent) : undefined;
}
