import { setMaxListeners } from 'node:events';
import type { UserMessage } from '@varnok/desktop/shared/session-records';
import type { CodeHost } from '../host/code-host';
import { createCheckpoints } from '../sessions/checkpoints';
import { giveBack } from '../sessions/sending';
import { atRest, type Session } from '../sessions/session';
import { type ToolCall, ToolError } from '../tools/tool';
import { runTurn, type Turn } from './agent-loop';
import { compact } from './compaction';
import { readFailure, type TurnFailure } from './failures';
import { requestOf, resumedGoal } from './goals';
import { endTurn, type Outcome, opening, recover, reopening } from './turn-ends';

/** Turns that run: at most one a session. */
export interface Work {
  /** Sessions at work, subagents too. */
  running(): Session[];
  /** Starts a turn, before all that waits since a task failed; while one runs, the message waits for its end. */
  begin(session: Session, message: UserMessage): void;
  /** For the task that the user sees at work. When they have stopped it meanwhile, the message comes back to them. */
  follow(session: Session, message: UserMessage): void;
  /** Goes on with the last turn, which failed or was stopped. */
  resume(session: Session): void;
  /** Ends the turn at once, whatever it does. */
  interrupt(session: Session): void;
  runSubagent(session: Session, message: UserMessage, call: ToolCall): Promise<Outcome>;
  compact(session: Session): Promise<void>;
  /** Leaves all turns so that they can be resumed after the next start; no other begins. */
  leave(): void;
  /** The host is about to end: what waits goes on waiting. */
  readonly left: boolean;
}

interface Run {
  session: Session;
  stop: AbortController;
  /** Called when a turn has ended; a run without it is no turn. */
  ended?(outcome: Outcome): void;
}

class Stopped extends Error {
  override message = 'The task was stopped.';
}

export function createWork(host: CodeHost, rested: (session: Session) => void): Work {
  const runs = new Map<string, Run>();
  /** Where the user stopped the work, until more begins. */
  const stopped = new WeakSet<Session>();
  let left = false;

  const start = (session: Session, checkpoints?: Turn['checkpoints'], ended: Run['ended'] = () => {}) => {
    const request = requestOf(session);
    if (!request) throw new Error('There is nothing to work on yet. Send a message first.');
    // The request is kept, and can be resumed like any other that was cut off.
    void host.conversations.began(session).catch(() => {});
    if (left) return;
    const run: Run = { session, stop: new AbortController(), ended };
    runs.set(session.id, run);
    stopped.delete(session);
    // Every call and question of the turn listens to it.
    setMaxListeners(0, run.stop.signal);
    session.show({
      status: 'ready',
      working: true,
      updated: Date.now(),
      error: undefined,
      executionFailed: false,
      compactionFailed: false,
    });
    const turn: Turn = {
      host,
      session,
      id: request.id,
      signal: run.stop.signal,
      task: {
        kind: session.records.parent ? 'subagent' : 'turn',
        session: session.id,
        directory: session.directory,
        turn: request.id,
        source: request.metadata?.source,
        asked: request.text,
      },
      checkpoints:
        checkpoints ??
        createCheckpoints({
          session,
          turn: request.id,
          store: host.sessions.filesFolder(session.id),
          cache: host.paths.cache,
          enabled: () => host.settings.current.snapshots,
        }),
    };
    // A stopped turn was settled when it was stopped.
    runTurn(turn).then(
      () => !run.stop.signal.aborted && settle(run, 'succeeded'),
      (error: unknown) => !run.stop.signal.aborted && settle(run, 'failed', readFailure(error)),
    );
  };

  /** The last word on a turn; then the next message that waits has its turn. */
  const settle = (run: Run, outcome: Outcome, failure?: TurnFailure) => {
    const { session } = run;
    runs.delete(session.id);
    endTurn(session, outcome, failure);
    const { compactionFailed } = session.live;
    session.show({
      ...atRest(),
      compactionFailed,
      error: failure?.sentence,
      executionFailed: failure?.outside ?? false,
    });
    run.ended?.(outcome);
    if (outcome === 'failed' || !startNext(session)) rest(session);
  };

  /** What was to follow builds on what is stopped here: nothing of it begins before the user says so. */
  const holdBack = (session: Session) => {
    const { goal, queue, returned = [] } = session.records;
    const sends = host.waitingSends.of(session.id);
    if (queue.length + sends.length > 0) {
      session.keepIfPossible({ set: { queue: [], returned: [...returned, ...queue, ...sends] } });
      for (const { id } of sends) void host.waitingSends.cancel(id).catch(() => {});
    }
    if (goal?.status === 'active') {
      session.keepIfPossible({ set: { goal: { ...goal, status: 'paused', reason: 'You stopped the task.' } } });
    }
  };

  /** Gives the first message that waits its turn; a goal that was taken up again comes last. */
  const startNext = (session: Session): boolean => {
    const [next = resumedGoal(session), ...others] = session.records.queue;
    if (!next || left) return false;
    try {
      session.keep({ set: { queue: others } }, ...opening(session, { ...next, time: { created: Date.now() } }));
      start(session);
      return true;
    } catch (error) {
      session.show({ error: readFailure(error).sentence, executionFailed: true });
      return false;
    }
  };

  const rest = (session: Session) => {
    host.views.flush(session);
    if (!left) rested(session);
  };

  return {
    running: () => [...runs.values()].map(({ session }) => session),
    begin(session, message) {
      if (runs.has(session.id)) return session.keep({ set: { queue: [...session.records.queue, message] } });
      session.keep(...opening(session, message));
      start(session);
    },
    follow(session, message) {
      if (stopped.has(session)) return giveBack(session, message);
      const { queue } = session.records;
      if (runs.has(session.id) || queue.length === 0) return this.begin(session, message);
      // The task has failed meanwhile, and what waits was said first.
      session.keep({ set: { queue: [...queue, message] } });
      startNext(session);
    },
    resume(session) {
      if (runs.has(session.id)) throw new Error('The task is running already.');
      const messages = session.visible();
      const last = messages.at(-1);
      const open = last?.type !== 'idle' || last.outcome !== 'succeeded' || session.records.goal?.status === 'active';
      if (!last || !open) throw new Error('There is nothing to resume. Send a message instead.');
      const next = resumedGoal(session);
      session.keep(...(next ? opening(session, next) : reopening(session)));
      start(session);
    },
    interrupt(session) {
      const run = runs.get(session.id);
      if (!run) return;
      holdBack(session);
      stopped.add(session);
      run.stop.abort(new Stopped());
      host.emit('canvas.interrupted', { directory: session.directory, sessionID: session.id });
      if (run.ended) settle(run, 'interrupted');
    },
    async runSubagent(session, message, call) {
      if (runs.has(session.id)) throw new ToolError('This subagent is still at work. Wait for its answer.');
      return new Promise((resolve, reject) => {
        const stop = () => this.interrupt(session);
        call.signal.throwIfAborted();
        call.signal.addEventListener('abort', stop, { once: true });
        const ended = (outcome: Outcome) => {
          call.signal.removeEventListener('abort', stop);
          resolve(outcome);
        };
        try {
          session.keep({ message });
          start(session, call.checkpoints, ended);
        } catch (error) {
          reject(error);
        }
      });
    },
    async compact(session) {
      if (runs.has(session.id)) throw new Error('Wait until the task has ended, then compact the conversation.');
      if (session.visible().length === 0) throw new Error('There is nothing to compact yet.');
      const run: Run = { session, stop: new AbortController() };
      const { queue } = session.records;
      runs.set(session.id, run);
      stopped.delete(session);
      session.show({ working: true });
      const { id, directory } = session;
      const task = { kind: 'compaction' as const, session: id, directory, turn: '', asked: '' };
      try {
        const model = await host.models.choose(session.records.choice);
        await compact({ host, session, id: '', task, signal: run.stop.signal }, model);
      } catch (error) {
        if (!run.stop.signal.aborted) throw new Error(readFailure(error).sentence);
      } finally {
        runs.delete(id);
        session.show({ working: false });
        // What waits since a task failed goes on waiting, unless more was said meanwhile.
        const isMore = session.records.queue.some((message) => !queue.includes(message));
        if (!isMore && session.records.goal?.status === 'active' && !left) this.resume(session);
        else if (!isMore || !startNext(session)) rest(session);
      }
    },
    get left() {
      return left;
    },
    leave() {
      left = true;
      for (const { session, stop } of runs.values()) {
        stop.abort(new Stopped());
        runs.delete(session.id);
        recover(session);
      }
    },
  };
}
