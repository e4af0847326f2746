/*
 * Starts a computer-use task for a request, then forwards the request to the Code host with the
 * session that the task got. Both handlers check the untyped parameters first and use one message
 * id to name the task and, if forwarding fails, to stop it again. The error still reaches the
 * caller then.
 */
import type { Computer } from '../computer/task';
import type { CodeCall } from '../shared/code-requests';
import type { CodeHosts } from './code-hosts';

type Params = Record<string, unknown>;

export interface ComputerSendsOptions {
  code: Pick<CodeHosts, 'call' | 'passOn'>;
  computer: Computer;
}

/** Requests that also start computer use: goals and messages. */
export function createComputerSends({ code, computer }: ComputerSendsOptions) {
  /** The task's own requests belong to the session that the user wrote in. */
  const callFor =
    ({ session }: Params): CodeCall =>
    (method, ...[params]) =>
      code.passOn(method, { ...params, session });

  return {
    async goal(params: Params): Promise<{ session: string }> {
      await computer.settled();
      const { directory } = params;
      if (typeof directory !== 'string') throw new Error('Invalid Computer request');
      // A goal brings no message id, so one is made from the clock in base 36.
      const message = `goal_${Date.now().toString(36)}`;
      const task = { directory, message, call: callFor(params), automatic: false, goal: true };
      const session = await computer.start(task);
      if (!session) throw new Error('Computer could not start');
      await sendWith(message, () => code.passOn('session.command', withSession(params, session)));
      // Reached only when the command went through; a failed send throws before this.
      computer.watchGoal(() => code.call('session.goal', { directory, session }));
      return { session };
    },

    async message(params: Params): Promise<unknown> {
      const { directory, id } = params;
      if (typeof directory !== 'string' || typeof id !== 'string' || !/^msg_[A-Za-z0-9]+$/.test(id)) {
        throw new Error('Invalid Computer request');
      }
      const automatic = params.computer !== true;
      const start = computer.start({ directory, message: id, call: callFor(params), automatic });
      // An automatic start may fail without holding up the message, which then goes out with no
      // computer session. With `computer: true` the failure reaches the caller and nothing is
      // sent.
      const session = await (automatic ? start.catch(() => null) : start);
      // `session && id` is null when no task started, so a failed send has nothing to stop.
      return sendWith(session && id, () => code.passOn('session.send', withSession(params, session)));
    },
  };

  /** A task whose message never arrived would wait for ever. */
  async function sendWith<T>(task: string | null, send: () => Promise<T>): Promise<T> {
    try {
      return await send();
    } catch (error) {
      if (task) computer.stopTurn(task);
      throw error;
    }
  }
}

function withSession(params: Params, computerSession: string | null): Params {
  const { computer: _computer, ...rest } = params;
  return computerSession ? { ...rest, computerSession } : rest;
}
