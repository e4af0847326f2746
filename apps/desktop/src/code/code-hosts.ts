import type { AgentRelay } from '../browser/agent-relay';
import type { DesktopCanvas } from '../canvas/desktop-canvas';
import type { Computer } from '../computer/task';
import type { CodeNotifier } from '../notices/code-notifier';
import type { EventChannel, Events } from '../shared/channels';
import type { CanvasStepDiscarded, CanvasToolDelta, CodeEventName } from '../shared/code-protocol';
import type { CodeCall, CodeMethod } from '../shared/code-requests';
import { isRecord } from '../shared/values';
import { CodeHost, type CodeHostCommand } from './code-host';

export interface CodeHostsOptions {
  /** How to start the host; asked anew for each process. */
  command(): CodeHostCommand;
  canvas: Pick<DesktopCanvas, 'interrupt' | 'resetAttachments'>;
  computer: Pick<Computer, 'event' | 'stop'>;
  browser: Pick<AgentRelay, 'browserEvent' | 'resetAttachments'>;
  notifier: Pick<CodeNotifier, 'event'>;
  toWindow: <C extends EventChannel>(channel: C, ...values: Events[C]) => void;
  /** Much of what was sent has not reached the page yet. */
  pageIsBehind?: () => boolean;
}
/** At most one Code host runs; the first request starts it, and the next one after it has ended. */
export interface CodeHosts {
  /** The running host, started when there is none. */
  codeHost(): CodeHost;
  /** The running host, if any. */
  readonly current: CodeHost | undefined;
  /** One request to the host. */
  call: CodeCall;
  /** One with parameters of the page, which the host itself checks. */
  passOn(method: CodeMethod, params: Record<string, unknown>): Promise<unknown>;
  /** For the end of the application: completes when no host runs any more, and none starts again. */
  close(): Promise<void>;
}

export function createCodeHosts(options: CodeHostsOptions): CodeHosts {
  const { canvas, computer, browser, notifier, toWindow } = options;
  let current: CodeHost | undefined;
  let closed = false;

  /** Data goes on as it came: each consumer checks what it reads. */
  function route(name: CodeEventName, data: unknown): void {
    if (name.startsWith('browser.')) return browser.browserEvent(name, data);
    if (name === 'canvas.interrupted') return interruptCanvas(data);
    if (name === 'canvas.tool.delta') return toWindow('canvas:toolDelta', data as CanvasToolDelta);
    if (name === 'canvas.step.discarded') return toWindow('canvas:stepDiscarded', data as CanvasStepDiscarded);
    computer.event(name, data);
    notifier.event(name, data);
    toWindow('code:event', name, data);
  }

  function interruptCanvas(data: unknown): void {
    const { directory, sessionID } = isRecord(data) ? data : {};
    if (typeof directory === 'string' && typeof sessionID === 'string') canvas.interrupt(directory, sessionID);
  }

  function exited(wasReady: boolean): void {
    current = undefined;
    if (!wasReady) return;
    computer.stop();
    canvas.resetAttachments();
    browser.resetAttachments();
    notifier.event('stopped', null);
    toWindow('code:event', 'stopped', null);
  }

  function codeHost(): CodeHost {
    // The page asks again as soon as it hears that the host has stopped.
    if (closed) throw new Error('Varnok is closing.');
    current ??= new CodeHost(options.command(), route, exited, options.pageIsBehind);
    return current;
  }

  return {
    codeHost,
    get current() {
      return current;
    },
    call: async (method, ...[params]) => codeHost().call(method, params),
    passOn: async (method, params) => codeHost().call(method, params),
    async close() {
      closed = true;
      await current?.close();
    },
  };
}
