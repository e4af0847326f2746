/** One request to the Code host. */
export type HostCall = (method: string, params: Record<string, unknown>) => Promise<unknown>;

/** What the Code client asks of the canvases. */
export interface DesktopCanvas {
  /** Gives the Code host the folder's canvas endpoint, once for each folder and host process. */
  attachProject(directory: string, call: HostCall): Promise<void>;
  /** Ends the canvas calls that an agent's session still has open. */
  interrupt(directory: string, sessionID: string): void;
  /** The Code host is gone: folders are attached anew. */
  resetAttachments(): void;
  close(): Promise<void>;
}

/** Sessions run without canvas tools. */
export function createDesktopCanvas(): DesktopCanvas {
  return {
    attachProject: async () => {},
    interrupt() {},
    resetAttachments() {},
    close: async () => {},
  };
}
