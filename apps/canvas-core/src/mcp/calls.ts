import { projectHash } from '../storage/project-folders';

/** One tool call of an agent, as it is passed along. */
export interface CanvasCall {
  readonly tool: string;
  /** The resolved folder whose canvases the call may reach. */
  readonly projectDir: string;
  /** Everything that one reply of the agent writes is taken back together. */
  readonly turnId: string;
  /** The agent's session. */
  readonly agentId?: string;
  readonly signal?: AbortSignal;
}

/** Calls in flight, so that those of a session can be ended. */
export class CallsInFlight {
  readonly #pending = new Map<string, Set<AbortController>>();

  /** Runs a call with a signal that is raised when either the caller or its session gives up. */
  async run<Result>(
    projectDir: string,
    agentId: string | undefined,
    signal: AbortSignal | undefined,
    call: (signal: AbortSignal | undefined) => Promise<Result>,
  ): Promise<Result> {
    if (!agentId) return call(signal);
    const key = sessionKey(projectDir, agentId);
    const stop = new AbortController();
    const calls = this.#pending.get(key) ?? new Set();
    this.#pending.set(key, calls.add(stop));
    try {
      return await call(signal ? AbortSignal.any([signal, stop.signal]) : stop.signal);
    } finally {
      calls.delete(stop);
      if (calls.size === 0) this.#pending.delete(key);
    }
  }

  cancelSession(projectDir: string, agentId: string): void {
    for (const stop of this.#pending.get(sessionKey(projectDir, agentId)) ?? []) stop.abort();
  }
}

function sessionKey(projectDir: string, agentId: string): string {
  return `${projectHash(projectDir)}:${agentId}`;
}
