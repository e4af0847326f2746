/** What the Code host says unasked; the first is "ready". */
export interface CodeEvent {
  event: CodeEventName;
  data?: unknown;
}
export type CodeEventName =
  | 'ready'
  | 'view'
  | 'view.part'
  | 'conversationQueue'
  | 'conversationUnread'
  | 'terminal.data'
  | 'terminal.exit'
  | 'mcp.signIn'
  | 'canvas.tool.delta'
  | 'canvas.step.discarded'
  | 'canvas.interrupted'
  | 'browser.attached'
  | 'browser.detached'
  | 'browser.command';
/** Beside these the page hears that the host has stopped, and which conversation the user wants to see. */
export type CodeNewsName = CodeEventName | 'stopped' | 'focus';

/** A piece of the arguments an agent is writing for a canvas tool. */
export interface CanvasToolDelta {
  toolName: string;
  sessionID: string;
  callID: string;
  assistantMessageID: string;
  /** "ended": the arguments are complete; "settled": the call is over. */
  phase: string;
  delta: string;
}
export interface CanvasStepDiscarded {
  assistantMessageID: string;
  sessionID: string;
}

export interface BrowserCommand {
  action: { type: string; tabID?: string; [field: string]: unknown };
  inspect?: boolean;
  generation?: number;
}
export type BrowserOutcome =
  | { type: 'success'; result: { value: unknown; files: { id: string; name: string; mime: string; data: string }[] } }
  | { type: 'failure'; code: string; message: string };
export interface AgentTabInfo {
  id: string;
  url: string;
  title: string;
  loading: boolean;
  loadError?: string;
  canGoBack: boolean;
  canGoForward: boolean;
  generation: number;
}
export interface AgentBrowserState {
  tabs: AgentTabInfo[];
  focusedTabID: string | null;
}
