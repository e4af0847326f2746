/** The Code service runs in the background and may serve other programs too; `state` is its folder in the Code home. */
export interface CodeService {
  /** Has it work, or clients beyond our own? */
  codeServiceBusy(ownClients: number): Promise<boolean>;
  /** Stops it when it is idle. True: nothing stands in the way of an update. */
  releaseCodeService(log: (line: string) => void): Promise<boolean>;
}

export function createCodeService(_state: string): CodeService {
  throw new Error('Not available');
}
