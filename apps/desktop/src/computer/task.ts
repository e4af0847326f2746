import type { CodeCall } from '../shared/code-requests';
import type { ComputerState } from '../shared/desktop-records';

/** The one task in which an agent uses the windows of other applications. */
export interface Computer {
  /** The visible task, if any. */
  status(): ComputerState | null;
  stop(): void;
  /** Takes every event of the Code host. */
  event(name: string, data: unknown): void;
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

/** Computer use where there is none. */
export function createComputer(): Computer {
  return {
    status: () => null,
    stop() {},
    event() {},
    settled: async () => {},
    start: async () => {
      throw new Error('Computer is available on Windows.');
    },
    stopTurn() {},
    stopSession() {},
    watchGoal() {},
  };
}
