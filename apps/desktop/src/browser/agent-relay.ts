/** What the Code client asks of the built-in browser. */
export interface AgentRelay {
  /** Takes the Code host's events whose names begin with "browser.". */
  browserEvent(name: string, data: unknown): void;
  /** The Code host is gone, and its attachments with it. */
  resetAttachments(): void;
}

/** Agents have no browser: the Code host is never told of an attachment. */
export function createAgentRelay(): AgentRelay {
  return { browserEvent() {}, resetAttachments() {} };
}
