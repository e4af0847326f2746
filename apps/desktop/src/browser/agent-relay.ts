import { folderKey } from '../code/folders';
import type { EventChannel, Events } from '../shared/channels';
import type { CodeEventName } from '../shared/code-protocol';
import { isRecord } from '../shared/values';
import { agentActions } from './agent-actions';
import { agentTabs } from './agent-tabs';
import type { BrowserOptions } from './tabs';

/** A burst of changes is published once. */
const PUBLISH_MS = 60;
/** The Code host must know the new tabs before it hears that there are some. */
const CHANGES_TABS = new Set<unknown>(['tabs.open', 'tabs.close', 'preview']);

/** An agent's hold on the tabs of a folder. */
interface Attachment {
  directory: string;
  connection: string;
  session: string;
}

export interface AgentRelayOptions {
  /** The running Code host, which publishing never starts. */
  call: (method: string, params: Record<string, unknown>) => Promise<unknown>;
  /** All project folders, as the interface writes them. */
  folders: () => readonly string[];
  send: <C extends EventChannel>(channel: C, ...values: Events[C]) => void;
  browser: () => {
    open(id: string, url: string, folder: string): Promise<unknown>;
    close(id: string): void;
    visible(id: string): boolean;
  };
}

/** What the Code client asks of the built-in browser. */
export interface AgentRelay extends Required<Pick<BrowserOptions, 'created' | 'closed' | 'shown'>> {
  /** Takes the Code host's events whose names begin with "browser.". */
  browserEvent(name: CodeEventName, data: unknown): void;
  /** The Code host is gone, and its attachments with it. */
  resetAttachments(): void;
}

/** Lets agents use the browser tabs of the folder in which they work. */
export function createAgentRelay({ call, folders, send, browser }: AgentRelayOptions): AgentRelay {
  const attachments = new Map<string, Attachment>();
  const timers = new Map<string, NodeJS.Timeout>();
  const tabs = agentTabs(schedulePublish);
  const run = agentActions(tabs, {
    async open(folder, id, url, focus) {
      await browser().open(id, url, folder);
      send('browser:agentTab', { folder, id, url, focus });
    },
    focus: (folder, id) => send('browser:focusTab', { folder, id }),
    close(id) {
      browser().close(id);
      send('browser:closed', { id });
    },
    visible: (id) => browser().visible(id),
    busy: (id, busy, session) => send('browser:agent', { id, busy, session }),
    changed: schedulePublish,
  });

  /** Tabs are known by the spelling of the interface. */
  function windowFolder(directory: string): string {
    const key = folderKey(directory);
    return folders().find((folder) => folderKey(folder) === key) ?? directory;
  }
  async function publish(folder: string): Promise<void> {
    const key = folderKey(folder);
    const own = Array.from(attachments.values()).filter(({ directory }) => folderKey(directory) === key);
    await Promise.allSettled(
      own.map(({ directory, connection }) =>
        call('browser.state', { directory, connection, state: tabs.state(windowFolder(directory)) }),
      ),
    );
  }
  function schedulePublish(folder: string): void {
    const key = folderKey(folder);
    clearTimeout(timers.get(key));
    const timer = setTimeout(() => {
      timers.delete(key);
      void publish(folder);
    }, PUBLISH_MS);
    timers.set(key, timer);
  }

  async function answer({ directory, connection, session }: Attachment, requestID: string, command: unknown) {
    const folder = windowFolder(directory);
    const outcome = await run(folder, command, session);
    const action = isRecord(command) && isRecord(command.action) ? command.action : {};
    if (CHANGES_TABS.has(action.type)) await publish(folder);
    await call('browser.result', { directory, connection, requestID, outcome });
  }

  return {
    created: tabs.track,
    closed: tabs.untrack,
    shown: (id, folder) => tabs.focus(folder, id),
    resetAttachments: () => attachments.clear(),
    browserEvent(name, data) {
      const { directory, connection, session, requestID, command } = isRecord(data) ? data : {};
      if (typeof directory !== 'string' || typeof connection !== 'string') return;
      if (name === 'browser.attached' && typeof session === 'string') {
        attachments.set(connection, { directory, connection, session });
        const folder = windowFolder(directory);
        // Agents may have opened tabs while the user was elsewhere; those that are known change nothing.
        for (const { id, url } of tabs.state(folder).tabs) send('browser:agentTab', { folder, id, url, focus: false });
        void publish(directory);
      } else if (name === 'browser.detached') {
        attachments.delete(connection);
      } else if (name === 'browser.command' && typeof requestID === 'string' && command !== undefined) {
        const attachment = attachments.get(connection);
        if (attachment) answer(attachment, requestID, command).catch(() => undefined);
      }
    },
  };
}
