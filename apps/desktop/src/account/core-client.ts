import type { Application } from '../host/application-host';

/** Client of the core executable, which keeps the user's account. It is started once and never again. */
export class CoreClient {
  constructor(_executable: string) {
    throw new Error('Not available');
  }
  call(_method: string, _params: Record<string, unknown> = {}): Promise<unknown> {
    throw new Error('Not available');
  }
  /** Ends the executable's input; completes when it has exited. */
  close(): Promise<void> {
    throw new Error('Not available');
  }
}

/** Where the core executable lies. */
export function coreExecutable(
  _app: Pick<Application, 'packaged' | 'folder' | 'resources'>,
  _platform: NodeJS.Platform = process.platform,
): string {
  throw new Error('Not available');
}
