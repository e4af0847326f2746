import type { CodePaths } from '@varnok/common/code-paths';
import type { ConversationWorkspaces } from '@varnok/common/conversation-workspaces';
import type { CodeEventName } from '@varnok/desktop/shared/code-protocol';
import type { Models } from '../agent/models';
import type { SavedRules } from '../agent/permissions';
import type { Work } from '../agent/work';
import type { SessionStore } from '../sessions/session-store';
import type { ToolProvider } from '../tools/tool';
import type { Conversations } from './conversations';
import type { Folders } from './folders';
import type { SettingsStore } from './settings';
import type { ViewEvents } from './view-events';
import type { WaitingSends } from './waiting-sends';

/** The parts of one running Code host, for whoever answers its requests. */
export interface CodeHost {
  readonly paths: CodePaths;
  /** Folder with the built programs, of which one reads documents. */
  readonly programs: string;
  readonly workspaces: ConversationWorkspaces;
  readonly settings: SettingsStore;
  readonly rules: SavedRules;
  readonly models: Models;
  readonly sessions: SessionStore;
  readonly views: ViewEvents;
  readonly folders: Folders;
  readonly conversations: Conversations;
  readonly waitingSends: WaitingSends;
  readonly work: Work;
  readonly providers: ToolProvider[];
  emit: (event: CodeEventName, data?: unknown) => void;
  /** Bytes of answers and events that the desktop has not read yet. */
  waitingBytes: () => number;
  /** Runs when the host ends, before the process does. */
  atEnd(task: () => void | Promise<void>): void;
}

/**
 * One instance of something for each host, made at its first use:
 * `const terminals = perHost((host) => createTerminals(host))`, then `terminals(host)`.
 */
export function perHost<T>(make: (host: CodeHost) => T): (host: CodeHost) => T {
  const made = new WeakMap<CodeHost, { value: T }>();
  return (host) => {
    const known = made.get(host) ?? { value: make(host) };
    made.set(host, known);
    return known.value;
  };
}
