import type { AgentRelay } from '../browser/agent-relay';
import type { DesktopCanvas } from '../canvas/desktop-canvas';
import type { Computer } from '../computer/task';
import type { CodeNotifier } from '../notices/code-notifier';
import type { EventChannel, Events } from '../shared/channels';
import type { CodeHost, CodeHostCommand } from './code-host';

export interface CodeHostsOptions {
  /** How to start the host; asked anew for each process. */
  command(): CodeHostCommand;
  canvas: DesktopCanvas;
  computer: Computer;
  browser: AgentRelay;
  notifier: CodeNotifier;
  toWindow<C extends EventChannel>(channel: C, ...values: Events[C]): void;
}
/** At most one Code host runs; the first request starts it, and the next one after it has ended. */
export interface CodeHosts {
  /** The running host, started when there is none. */
  codeHost(): CodeHost;
  /** The running host, if any. */
  readonly current: CodeHost | undefined;
  /** One request to the host. */
  call(method: string, params?: Record<string, unknown>): Promise<unknown>;
  /** Completes when no host runs any more. */
  close(): Promise<void>;
}

export function createCodeHosts(_options: CodeHostsOptions): CodeHosts {
  throw new Error('Not available');
}
