import type { AppIssue } from '@varnok/desktop/shared/code-records';
import type { SessionPermission, SkillRef, ToolContent } from '@varnok/desktop/shared/session-records';
import type { CodeHost } from '../host/code-host';
import type { Checkpoints } from '../sessions/checkpoints';
import type { Session } from '../sessions/session';

export type PermissionRequest = Pick<SessionPermission, 'action' | 'resources' | 'message' | 'varnokApp'>;

/** Where a tool or provider is used. */
export interface ToolScope {
  host: CodeHost;
  session: Session;
}

/** One call of a tool, as the tool sees it. */
export interface ToolCall extends ToolScope {
  /** The assistant message that calls, and the id of its tool part. */
  message: string;
  part: string;
  /** Keeps old contents for undo; to be told of every change of a file before it is made. */
  checkpoints: Checkpoints;
  /** Raised when the user stops the turn. */
  signal: AbortSignal;
  /**
   * Completes once the user's rules or the user allow it; throws a `ToolError` otherwise.
   * The action is one the page has words for, or the tool's own name; the user reads all `resources`.
   * A call that is stopped while it asks has done nothing, unless it `hasBegun`.
   */
  allow(request: PermissionRequest, hasBegun?: boolean): Promise<void>;
  /** Shows what a running call has so far. */
  progress(state: { metadata?: Record<string, unknown>; content?: string }): void;
}

export interface ToolResult {
  content: string | ToolContent[];
  metadata?: Record<string, unknown>;
  /** Files the call changed, as paths relative to the session's folder. */
  changed?: string[];
  /** An answer that refuses: the page reads it like any other, but the agent got nowhere by it. */
  refused?: boolean;
}

export interface Tool {
  name: string;
  /** Told to the model. */
  description: string;
  /** JSON Schema of the arguments. */
  parameters: Record<string, unknown>;
  /** Changes files or runs programs; not offered in Plan mode. */
  changes?: boolean;
  /** The server it comes from, when the user added it and can turn it off. */
  server?: string;
  /** May run beside other such calls of the same step. */
  together?: boolean;
  /** Can be called, but the model is not told of it yet. */
  untold?: boolean;
  /** The page follows the arguments while the model writes them ("canvas.tool.delta"). */
  followed?: boolean;
  /** Throws a `ToolError` for whatever the model should read and react to. */
  run(input: Record<string, unknown>, call: ToolCall): Promise<ToolResult>;
}

export interface ToolProvider {
  tools?(scope: ToolScope): Tool[] | Promise<Tool[]>;
  /** Lines for the model's instructions, for example a list of skills. */
  instructions?(scope: ToolScope): string | Promise<string>;
  /** Folders outside the project that tools may read without asking. */
  readable?(scope: ToolScope): string[];
  /** What the model reads for a skill that a message names. */
  skillText?(scope: ToolScope, skill: SkillRef): Promise<string | undefined>;
  /** The first app of a message that needs attention before it can run. */
  appIssue?(scope: { host: CodeHost; directory: string }, apps: string[]): Promise<AppIssue | undefined>;
  /** Adds a connection that the user accepted, and tells the model how that went. */
  addConnection?(scope: ToolScope, proposal: ConnectionProposal): Promise<string>;
}

/** A server or program the agent would like to have as a connection. */
export interface ConnectionProposal {
  name: string;
  /** "local" runs a program on this computer. */
  type: 'local' | 'remote';
  /** The command, or the server's address. */
  target: string;
  reason?: string;
  variables: { name: string; set: boolean }[];
}

/** A failure that the model reads. */
export class ToolError extends Error {
  override name = 'ToolError';
}

/** The first answer any provider has. */
export async function firstAnswer<T>(
  { providers }: Pick<CodeHost, 'providers'>,
  ask: (provider: ToolProvider) => Promise<T | undefined> | undefined,
): Promise<T | undefined> {
  for (const provider of providers) {
    const answer = await ask(provider);
    if (answer !== undefined) return answer;
  }
  return undefined;
}
